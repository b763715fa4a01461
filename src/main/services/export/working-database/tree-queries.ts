import { IS_CHANGED } from "./schema.ts";

// Ordered within the recursion, a tree comes out row by row: sorted afterwards it would have to fit into memory. The
// numbers of siblings may be equal, and then their ids decide.
const TREE = `
  WITH RECURSIVE tree (_id, sequence, depth, path) AS (
    SELECT _id, sequence, 0, printf('%010d', sequence) FROM source_blocks WHERE _id = ?
    UNION ALL
    SELECT child._id, child.sequence, tree.depth + 1, tree.path || '/' || printf('%010d', child.sequence)
    FROM tree CROSS JOIN source_blocks AS child ON child.container = tree._id
    ORDER BY 3 DESC, 2, 1
  )`;

export const SELECT_TREE = `${TREE}
  SELECT block.*, tree.depth, tree.path
  FROM tree CROSS JOIN source_blocks AS block ON block._id = tree._id`;

export const SELECT_TRANSFORMED_TREE = `${TREE}
  SELECT block.*, tree.depth, tree.path, transformed_content, lossiness_score, lossiness_level, recovery_hint
  FROM tree CROSS JOIN source_blocks AS block ON block._id = tree._id
  LEFT JOIN transformations ON transformations.block_id = tree._id`;

// Annotations take more room than the text itself, and only the title needs them.
const selectDocument = (depth: string) => `
  SELECT block._id, source_uid, content, metadata, ${depth} AS depth, transformed_content, lossiness_score,
    IIF(${depth} = 0, annotations_text, NULL) AS annotations_text,
    IIF(${depth} = 0, annotations_blocks, NULL) AS annotations_blocks,
    IIF(${depth} = 0, annotations_marks, NULL) AS annotations_marks, container, block.sequence, ctime, mtime`;

export const SELECT_DOCUMENT = `${TREE} ${selectDocument("tree.depth")}
  FROM tree CROSS JOIN source_blocks AS block ON block._id = tree._id
  LEFT JOIN transformations ON transformations.block_id = tree._id`;

/**
 * The same rows in any order, without transformations that change nothing: finding these takes longer than all the rest.
 * The plus sign keeps SQLite from planning the query anew for each root.
 */
export const SELECT_UNORDERED_DOCUMENT = `${selectDocument("tree_depth")}
  FROM source_blocks AS block LEFT JOIN transformations INDEXED BY idx_transformations_changed
    ON block_id = block._id AND ${IS_CHANGED}
  WHERE root_id = +?`;

export const COMPUTE_TREE_METADATA = `
  WITH RECURSIVE tree (_id, root_id, depth) AS (
    SELECT _id, _id, 0 FROM source_blocks WHERE container IS NULL
    UNION ALL
    SELECT child._id, tree.root_id, tree.depth + 1
    FROM tree CROSS JOIN source_blocks AS child ON child.container = tree._id
  )
  UPDATE source_blocks SET root_id = tree.root_id, tree_depth = tree.depth
  FROM tree WHERE tree._id = source_blocks._id`;
