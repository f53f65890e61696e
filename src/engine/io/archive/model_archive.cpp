/*
 * Opens a zip archive, keeps its list of entries and its size, and reads its JSON documents on
 * demand. The list tells an absent document from a damaged one, so only the latter is logged.
 * find_document_folder builds on this: without a tree document it returns the plain folder,
 * otherwise it picks the root node of the tree and returns the folder below that node's idtag.
 */
#include "engine/io/archive/model_archive.hpp"

#include <filesystem>

namespace zelk {

ModelArchive::ModelArchive(const std::string& file_name) : zip_(open_zip(file_name)) {
  // After a failed opening the list stays empty and the size 0, so has() finds nothing.
  if (!zip_) return;
  entries_ = list_zip_entries(zip_);
  size_ = std::filesystem::file_size(file_name);
}

std::optional<JsonDocument> ModelArchive::read_json(const std::string& entry, Logger& logger,
                                                    const char* message) const {
  auto document = read_zip_json(zip_, entry);
  if (!document && has(entry)) logger.add_error(message, entry);
  return document;
}

namespace {

constexpr const char* document_folder = "model_data";
constexpr const char* tree_document = "multiverse/metadata.json";

/// The idtag of the first node without a parent.
std::optional<std::string> find_root(const JsonValue& nodes, Logger& logger) {
  std::optional<std::string> root;
  for (const auto& [key, node] : nodes.GetObject()) {
    const JsonValue* parent = find_member(node, "parent_id");
    // Only an explicit null marks a root; a node that lacks "parent_id" is passed over.
    if (!parent || !parent->IsNull()) continue;
    const JsonValue* idtag = find_member(node, "circuit_idtag");
    if (!idtag || !idtag->IsString()) {
      logger.add_error("Missing root circuit idtag in multiverse metadata", key.GetString());
      return std::nullopt;
    }
    if (root) {
      logger.add_warning("Multiple multiverse roots found, using the first one", *root, idtag->GetString());
    } else {
      root = idtag->GetString();
    }
  }
  if (!root) logger.add_error("No root node found in multiverse metadata", tree_document);
  return root;
}

}  // namespace

std::optional<std::string> find_document_folder(const ModelArchive& archive, Logger& logger) {
  if (!archive.has(tree_document)) return document_folder;
  const auto tree = archive.read_json(tree_document, logger, "Failed to parse multiverse metadata");
  if (!tree) return std::nullopt;
  const JsonValue* nodes = find_member(*tree, "nodes");
  // The nodes may lie under "nodes" or be the members of the document itself.
  if (!nodes || !nodes->IsObject()) nodes = &*tree;
  if (!nodes->IsObject()) {
    logger.add_error("Invalid multiverse metadata structure", tree_document);
    return std::nullopt;
  }
  const std::optional<std::string> root = find_root(*nodes, logger);
  if (!root) return std::nullopt;
  logger.add_warning("Multiverse archive detected, loading root node only", *root);
  return "multiverse/" + *root + "/" + document_folder;
}

}  // namespace zelk
