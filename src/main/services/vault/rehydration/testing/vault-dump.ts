import type { QueryConnection } from "../../../../database/connection/query-connection.ts";

const SELECT_SOURCES = `
  SELECT datastore.guid, datastore.name, datastore.description, datastore.status, datastore.ctime, datastore.mtime,
    datastore.source_domain, datastore.source_uri, datastore.ai_access, datasource.name AS datasource,
    datasource.ai_access AS datasource_access
  FROM datastore JOIN datasource ON datasource._id = datastore.datasource ORDER BY datastore.guid`;

const SELECT_BLOCKS = `
  SELECT datastore.guid, block.source_uid, parent.source_uid AS parent, root.source_uid AS root, block.id_path,
    block.content, block.property_text, block.searched_text, block.sequence, block.ctime, block.mtime, block.structure_type,
    block.is_boundary, block.is_entry, block.annotations_text, block.annotations_blocks, block.annotations_marks,
    block.metadata,
    (SELECT json_group_object(type.type, date.date_value) FROM block_dates AS date
     JOIN block_date_types AS type ON type._id = date.type WHERE date.block = block._id) AS dates,
    (SELECT group_concat(type.type ORDER BY type.type) FROM annotation_block_index AS entry
     JOIN annotation_block_types AS type ON type._id = entry.type WHERE entry.block = block._id) AS block_types,
    (SELECT group_concat(type.type ORDER BY type.type) FROM annotation_mark_index AS entry
     JOIN annotation_mark_types AS type ON type._id = entry.type WHERE entry.block = block._id) AS mark_types
  FROM block JOIN datastore ON datastore._id = block.datastore
  LEFT JOIN block AS parent ON parent._id = block.container LEFT JOIN block AS root ON root._id = block.root_id
  ORDER BY datastore.guid, block.source_uid`;

/** All that a vault holds of its sources, without the numbers of the rows. */
export function dumpVault(vault: QueryConnection) {
  return {
    sources: vault.all(SELECT_SOURCES),
    blocks: vault.all(SELECT_BLOCKS),
    schema: vault.all(
      "SELECT type, name, sql FROM sqlite_schema WHERE name NOT LIKE 'sqlite_%' ORDER BY type, name",
    ),
    version: vault.raw.pragma("user_version", { simple: true }),
  };
}
