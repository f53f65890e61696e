import numpy as np
import pytest
from scipy import sparse

round_trip = pytest.importorskip("round_trip", reason="./dev test builds it")

VALUES = [1.5, -2.0, 3.0]


@pytest.mark.parametrize(
    "name, given, expected, dtype",
    [
        ("column", VALUES, VALUES, np.float64),
        ("column", 7, [7.0], np.float64),
        ("column", [], [], np.float64),
        ("column", np.arange(6.0)[::2], [0.0, 2.0, 4.0], np.float64),
        ("int_column", np.array(VALUES), [1, -2, 3], np.int32),
        ("long_column", np.array([2**40, -1]), [2**40, -1], np.int64),
        ("unsigned_column", np.array([2**63], np.uint64), [2**63], np.uint64),
        ("complex_column", [1 + 2j, 3], [1 + 2j, 3], np.complex128),
        ("matrix", [[1, 2, 3], [4, 5, 6]], [[1, 2, 3], [4, 5, 6]], np.float64),
        ("matrix", np.asfortranarray([[1.0, 2], [3, 4]]), [[1, 2], [3, 4]], np.float64),
        ("matrix", [1, 2], [[1], [2]], np.float64),
        ("matrix", np.zeros((3, 0)), np.zeros((3, 0)), np.float64),
        ("complex_matrix", [[1j, 2]], [[1j, 2]], np.complex128),
    ],
)
def test_dense_arrays_keep_their_elements(name, given, expected, dtype):
    result = getattr(round_trip, name)(given)
    np.testing.assert_array_equal(result, expected, strict=False)
    assert result.shape == np.shape(expected) and result.dtype == dtype and result.flags.owndata


def test_an_unsigned_matrix_only_comes_out():
    assert round_trip.unsigned_matrix().tolist() == [[1, 2, 3], [4, 5, 6]]


@pytest.mark.parametrize(
    "name, given, error",
    [
        ("column", np.zeros((3, 1)), RuntimeError),
        ("matrix", np.zeros((2, 2, 2)), RuntimeError),
        ("column", None, TypeError),
        ("column", "text", TypeError),
        ("column", "1.5", TypeError),
        ("column", b"1.5", TypeError),
        ("matrix", [[1, 2], [3]], TypeError),
        ("sparse", None, TypeError),
        ("sparse", "text", TypeError),
    ],
)
def test_what_is_no_array_is_refused(name, given, error):
    with pytest.raises(error):
        getattr(round_trip, name)(given)


@pytest.mark.parametrize(
    "name, dtype", [("sparse", np.float64), ("int_sparse", np.int32), ("complex_sparse", np.complex128)]
)
@pytest.mark.parametrize("form", [sparse.csc_matrix, sparse.csr_matrix, sparse.coo_array, np.array])
def test_sparse_matrices_keep_their_entries(name, dtype, form):
    dense = np.array([[0, 2, 0], [3, 0, 0], [0, 0, 0], [5, 0, 7]])
    result = getattr(round_trip, name)(form(dense))
    assert type(result) is sparse.csc_matrix and result.dtype == dtype and result.nnz == 4
    np.testing.assert_array_equal(result.toarray(), dense)


def test_a_sparse_matrix_without_entries():
    result = round_trip.sparse(sparse.csc_matrix((3, 2)))
    assert result.shape == (3, 2) and result.nnz == 0 and result.indptr.tolist() == [0, 0, 0]


def raw_csc(data, indices, indptr, shape=(3, 2)):
    """SciPy checks a matrix when it is made, but not what is done to it afterwards."""
    matrix = sparse.csc_matrix(shape)
    matrix.data, matrix.indices, matrix.indptr = np.array(data, float), np.array(indices), np.array(indptr)
    return matrix


def test_entries_are_sorted_summed_and_freed_of_zeros():
    result = round_trip.sparse(raw_csc([1, 2, 4, 0, 9, 9], [2, 0, 2, 1, 7, 7], [0, 3, 4]))
    assert result.toarray().tolist() == [[2, 0], [0, 0], [5, 0]]
    assert result.indices.tolist() == [0, 2]


@pytest.mark.parametrize(
    "data, indices, indptr",
    [
        ([1, 2], [0, 3], [0, 1, 2]),
        ([1, 2], [0, -1], [0, 1, 2]),
        ([1, 2], [0, 1], [0, 1, 9]),
        ([1, 2], [0, 1], [0, 2, 1]),
        ([1, 2], [0, 1], [1, 1, 2]),
        ([1, 2], [0, 1], [0, 2]),
        ([1], [0, 1], [0, 1, 2]),
        ([1, 2], [0, 1], []),
    ],
)
def test_a_malformed_sparse_matrix_is_refused(data, indices, indptr):
    with pytest.raises(RuntimeError):
        round_trip.sparse(raw_csc(data, indices, indptr))
