/**
 * As SQL: whether a block is the one that an item of a collection means. Other sources may have entries of the same id. What
 * has vanished can come back with its own source, or with one that was imported since.
 */
export const IS_BLOCK_OF_ITEM = `
  block.source_uid = item.block_source_uid AND CASE item.state
    WHEN 'live' THEN block.datastore = coalesce(item.datastore_id, block.datastore)
    ELSE block.datastore IS item.datastore_id
      OR block.datastore IN (SELECT _id FROM datastore WHERE ctime > item.tombstoned_at)
  END`;
