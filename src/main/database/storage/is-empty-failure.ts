/** SQL for a datastore that a first import without success has left. Nobody sees it, so it must not hold its name. */
export const IS_EMPTY_FAILURE = `(datastore.status = 'failed'
  AND NOT EXISTS (SELECT 1 FROM block WHERE block.datastore = datastore._id))`;
