/** Whether the user lets the AI know of a datastore, in a query that also has its datasource. */
export const OPEN_TO_AI = "datastore.ai_access <> 'denied' AND datasource.ai_access <> 'denied'";

/** For queries of blocks: `block.datastore IN (${DATASTORES_OPEN_TO_AI})`. */
export const DATASTORES_OPEN_TO_AI = `
  SELECT datastore._id FROM datastore JOIN datasource ON datasource._id = datastore.datasource WHERE ${OPEN_TO_AI}`;
