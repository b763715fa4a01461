/*
 * Binds the generic record table to the grants, keyed by grantId, with both list fields kept as
 * JSON.
 */
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { type AttachmentGrant, AttachmentGrantSchema } from "./attachment-grant.ts";
import { RecordTable } from "./record-table.ts";

export class AttachmentGrantStore extends RecordTable<typeof AttachmentGrantSchema.shape> {
  constructor(connect: () => QueryConnection) {
    super(connect, {
      table: "agent_attachment_grants",
      key: "grantId",
      schema: AttachmentGrantSchema,
      jsonFields: ["scopeBoundaryDimensions", "allowedOps"],
    });
  }

  /**
   * Needs the complete grant, not a patch; an unknown id is inserted.
   */
  update(grant: AttachmentGrant): Promise<void> {
    return this.save(grant);
  }
}
