import { DERIVED_DATASOURCE } from "../../../../../shared/augmentation/derived-sources.ts";

/** In a query of `block`: the number of the block that a text was derived from. An update can give it another one. */
export const DERIVED_FROM = "block.metadata ->> '$.augmentation.source_block_id'";

export const SOURCE_GUID_FIELD = "source_datastore_guid";
const SOURCE_GUID_PATH = `$.augmentation.${SOURCE_GUID_FIELD}`;

/**
 * The same for the GUID of the source that a text follows, be it by way of another text. Null where that was deleted
 * before texts named it.
 */
export const SOURCE_GUID = `block.metadata ->> '${SOURCE_GUID_PATH}'`;

export const NAMES_NO_SOURCE = `
  json_type(block.metadata, '$.augmentation') = 'object' AND json_type(block.metadata, '${SOURCE_GUID_PATH}') IS NULL`;
export const NAME_SOURCE = `UPDATE block SET metadata = json_set(metadata, '${SOURCE_GUID_PATH}', ?) WHERE _id = ?`;

/** In a query of `block` with its datastore and datasource: the source that whatever is derived from it follows. */
export const FOLLOWED_GUID = `iif(datasource.name = '${DERIVED_DATASOURCE}', ${SOURCE_GUID}, datastore.guid)`;

export const DERIVED_DATASTORES = `
  SELECT datastore._id FROM datastore JOIN datasource ON datasource._id = datastore.datasource
  WHERE datasource.name = '${DERIVED_DATASOURCE}'`;

export const DOCUMENT_FIELD = "source_document_uid";

/** In a query of `block`: the document of a project to which a text goes back. Its paragraph may be gone by now. */
export const TEXT_DOCUMENT = `block.metadata ->> '$.augmentation.${DOCUMENT_FIELD}'`;

/** In a query of `block` with its datastore and datasource: what such a text will tell. */
export const FOLLOWED_DOCUMENT = `
  CASE WHEN datasource.name = '${DERIVED_DATASOURCE}' THEN ${TEXT_DOCUMENT}
    WHEN datastore.source_domain = 'project' THEN
      (SELECT root.source_uid FROM block AS root WHERE root._id = block.root_id) END`;
