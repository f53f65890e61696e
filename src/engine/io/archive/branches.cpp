// What joins two buses, transformers apart.

#include "engine/io/archive/read_device.hpp"

namespace zelk {

namespace {

/// The key may name a modelling authority as well.
void read_group(const Element& element, const char* key, BranchParent& branch) {
  // Without an idtag the branch keeps the group it has. An idtag is first tried as an authority,
  // silently. If it is one, `get` looks for a branch group of the same idtag and leaves null
  // without a word when there is none; if it is not, `find` logs the missing group. So a key that
  // names just an authority raises no error.
  const auto idtag = json_get_string_member(element.json, key, element.logger);
  if (!idtag) return;
  const bool is_authority = element.lookup.get<ModellingAuthority>(*idtag) != nullptr;
  branch.group =
      is_authority ? element.lookup.get<BranchGroup>(*idtag) : element.lookup.find<BranchGroup>(*idtag, element.logger);
}

// A series replaces the member directly, while a single number goes through the setter.
void read_contingency_factor(const Element& element, const char* key, BranchParent& branch) {
  parseJsonProfile<double>(
      key, element.json, [&](Profile<double> series) { branch.contingency_factor = std::move(series); },
      [&](double value) { branch.set_contingency_factor_val(value); }, element.nt);
}

// Both forms go through setters of the branch, unlike the contingency factor, whose series is
// moved straight into its member.
void read_rate(const Element& element, const char* key, BranchParent& branch) {
  parseJsonProfile<double>(
      key, element.json, [&](Profile<double> series) { branch.set_rate(std::move(series)); },
      [&](double value) { branch.set_rate_val(value); }, element.nt);
}

}  // namespace

// PhysicalDevice comes first and has by then looked at "group" for an authority, without logging a
// miss on a branch. `read_group` is what reports an idtag that is neither authority nor branch
// group, so the two have to be changed together.
void read_device(const Element& element, BranchParent& device) {
  read_fields_after<PhysicalDevice>(
      element, device, FIELD(bus_from), FIELD(bus_to), FIELD(mttf), FIELD(mttr), FIELD(capex), FIELD(opex),
      FIELD(build_status), FIELD_BY("group", read_group), FIELD(reducible), FIELD(active),
      FIELD_BY("contingency_factor", read_contingency_factor), FIELD(protection_rating_factor), FIELD(monitor_loading),
      FIELD_AS("Cost", cost), FIELD_BY("rate", read_rate));
}

namespace {

// The key does not say which catalogue it refers to, so the three kinds are tried in turn and the
// first hit wins. `get` is used because `find` would log an error for each kind that does not
// match; a single error follows when all three fail.
void read_line_template(const Element& element, const char* key, Line& line) {
  const auto idtag = json_get_string_member(element.json, key, element.logger);
  if (!idtag) return;
  const AssetsLookup& lookup = element.lookup;
  // The assignment stands inside the condition and stores a null as well: a sequence template
  // found on the next line leaves `overhead_template` empty.
  if ((line.overhead_template = lookup.get<OverheadLineType>(*idtag))) return;
  if ((line.sequence_template = lookup.get<SequenceLineType>(*idtag))) return;
  if ((line.underground_template = lookup.get<UndergroundLineType>(*idtag))) return;
  element.logger.add_error("UUID not found", "line_template", std::string(*idtag));
}

}  // namespace

// Reading the template stores a pointer and nothing else, so the impedances stay as the archive
// gives them.
void read_device(const Element& element, Line& device) {
  read_fields_after<BranchParent>(element, device, FIELD(R), FIELD(X), FIELD(B), FIELD(R0), FIELD(X0), FIELD(B0),
                                  FIELD(R2), FIELD(X2), FIELD(B2), FIELD(tolerance), FIELD(length), FIELD(r_fault),
                                  FIELD(x_fault), FIELD(fault_pos), FIELD(temp_base), FIELD(alpha), FIELD(temp_oper),
                                  FIELD_BY("template", read_line_template));
}

void read_device(const Element& element, DcLine& device) {
  read_fields_after<BranchParent>(element, device, FIELD(R), FIELD(length), FIELD(r_fault), FIELD(fault_pos));
}

// Keys such as "mttf" and "capex" are read twice. The BranchParent overload fills the members of
// the base, and the fields here, looked up in HvdcLine, fill the link's own, so one value in the
// archive reaches both.
void read_device(const Element& element, HvdcLine& device) {
  // The link keeps reliability and investment data of its own beside those of its base.
  read_fields_after<BranchParent>(element, device, FIELD(mttf), FIELD(mttr), FIELD(capex), FIELD(opex),
                                  FIELD(build_status), FIELD(dispatchable), FIELD(control_mode), FIELD(Pset), FIELD(r),
                                  FIELD(dc_link_voltage), FIELD(angle_droop), FIELD(Vset_f), FIELD(Vset_t),
                                  FIELD(min_firing_angle_f), FIELD(max_firing_angle_f), FIELD(min_firing_angle_t),
                                  FIELD(max_firing_angle_t), FIELD(length));
}

namespace {

/// A converter between two buses of the same kind stays as it is drawn, and carries no power.
void correct_direction(Vsc& vsc, Logger& logger) {
  const std::string device_class = device_type_to_text(vsc.device_type);
  try {
    // False means nothing was changed and nothing is logged. An `invalid_argument` becomes a log
    // entry, so the reading of the archive goes on; any other exception passes through.
    if (!vsc.correct_direction()) return;
    logger.add_info("Corrected the connection direction of the Vsc device", vsc.name, "", "", device_class);
  } catch (const std::invalid_argument& error) {
    logger.add_error(error.what(), vsc.name, "", "", device_class);
  }
}

}  // namespace

// `bus_dc_n` is looked up just when its value is text, so a JSON null neither logs an error nor
// empties the target.
void read_device(const Element& element, Vsc& device) {
  read_fields_after<BranchParent>(
      element, device, FIELD(alpha1), FIELD(alpha2), FIELD(alpha3), FIELD(kdp), IF_TEXT(bus_dc_n),
      FIELD(control1_val_min), FIELD(control1_val_max), FIELD(control1_droop_val_min), FIELD(control1_droop_val_max),
      FIELD(control2_val_min), FIELD(control2_val_max), FIELD(control2_droop_val_min), FIELD(control2_droop_val_max),
      FIELD(min_ac_voltage), FIELD(ysvs), FIELD(control1), FIELD(control2), FIELD(control1_val), FIELD(control2_val),
      FIELD(control1_val_droop), FIELD(control1_droop_val), FIELD(control2_val_droop), FIELD(control2_droop_val),
      FIELD(control1_dev), FIELD(control2_dev));
  // This has to follow the fields, since the direction depends on the buses that BranchParent has
  // read into `bus_from` and `bus_to`.
  correct_direction(device, element.logger);
}

// Of the shunt impedances, archives know a short and a long key; the long one counts.
void read_device(const Element& element, Upfc& device) {
  // A missing key leaves its target alone, so the order decides: with "Rs" 0.1 and "Rsh" 0.2 the
  // member ends at 0.2, with "Rs" alone at 0.1. Each short key must stay ahead of its long one.
  read_fields_after<BranchParent>(
      element, device, FIELD(R), FIELD(X), FIELD_AS("Rs", Rsh), FIELD_AS("Xs", Xsh), FIELD(Rsh), FIELD(Xsh), FIELD(R0),
      FIELD(X0), FIELD_AS("Rs0", Rsh0), FIELD_AS("Xs0", Xsh0), FIELD(Rsh0), FIELD(Xsh0), FIELD(R2), FIELD(X2),
      FIELD_AS("Rs2", Rsh2), FIELD_AS("Xs2", Xsh2), FIELD(Rsh2), FIELD(Xsh2), FIELD(Vsh), FIELD(Pfset), FIELD(Qfset));
}

void read_device(const Element& element, SeriesReactance& device) {
  read_fields_after<BranchParent>(element, device, FIELD(R), FIELD(X), FIELD(R0), FIELD(X0), FIELD(R2), FIELD(X2),
                                  FIELD(tolerance), FIELD(r_fault), FIELD(x_fault), FIELD(fault_pos), FIELD(temp_base),
                                  FIELD(alpha), FIELD(temp_oper));
}

void read_device(const Element& element, Switch& device) {
  read_fields_after<BranchParent>(element, device, FIELD(R), FIELD(X), FIELD(retained), FIELD(normal_open),
                                  FIELD(rated_current));
}

}  // namespace zelk
