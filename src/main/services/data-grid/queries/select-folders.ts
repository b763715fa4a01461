import { type RawBuilder, sql } from "kysely";
import { CALENDARS } from "../../../../../shared/datasources/entries-apart.ts";
import { NAVIGATION_CONDITION } from "../../../database/vault/schema/vault-indexes.ts";

/** The field of a filter that leaves out all that only holds entries. Operator and value are ignored. */
export const WITHOUT_FOLDERS_FIELD = "withoutFolders";

/** For SQL: the ids of the calendars in files. They are entries, as their events are. */
export const SELECT_CALENDARS: RawBuilder<{ _id: number }> = sql`
  SELECT calendar._id FROM datasource CROSS JOIN datastore ON datastore.datasource = datasource._id
    CROSS JOIN block AS calendar ON calendar.datastore = datastore._id
  WHERE datasource.name IN (${sql.join(CALENDARS.kinds)}) AND ${sql.raw(CALENDARS.condition)}`;

/** For SQL: the ids of folders, calendars and whatever else holds entries. */
export const SELECT_FOLDERS: RawBuilder<{ _id: number }> = sql`
  SELECT container AS _id FROM block INDEXED BY idx_block_nav_children
  WHERE (${sql.raw(NAVIGATION_CONDITION)}) AND container IS NOT NULL UNION ${SELECT_CALENDARS}`;

/** For SQL: those of them that are entries themselves. They are few. */
export const SELECT_ENTRIES_HOLDING_ENTRIES: RawBuilder<{ _id: number }> = sql`
  SELECT folder._id FROM (${SELECT_FOLDERS}) AS folder CROSS JOIN block ON block._id = folder._id
  WHERE block.is_entry = 1`;
