import { type RawBuilder, type SqlBool, sql } from "kysely";

/**
 * Leaves out what an editor keeps of a project's own documents. The id is that of a block or of its row in the
 * full-text index.
 */
export function excludeProjectInternalRows(
  id: RawBuilder<unknown> = sql.ref("block._id"),
): RawBuilder<SqlBool> {
  return sql`${id} NOT IN (SELECT internal._id FROM block AS internal
    WHERE internal.datastore IN (SELECT _id FROM datastore WHERE source_domain = 'project'))`;
}
