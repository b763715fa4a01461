/**
 * As SQL: whether a block is the one that an item of a collection means. Other sources may have entries of the same id. What
 * has vanished together with its source comes back with one that was imported since.
 */
export const IS_BLOCK_OF_ITEM = `
  block.source_uid = item.block_source_uid AND CASE
    WHEN item.datastore_id IS NOT NULL THEN block.datastore = item.datastore_id
    WHEN item.state = 'live' THEN TRUE
    ELSE block.datastore IN (SELECT _id FROM datastore WHERE ctime > item.tombstoned_at)
  END`;
