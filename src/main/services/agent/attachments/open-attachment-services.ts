/*
 * Opens one database of receipts and builds the grant and receipt services on top of it, both with
 * the same event bus. The caller brings the workspace service as a function, which runs only once
 * that database is open. If opening fails, the promise rejects and no workspace is opened.
 */
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { ReplaceableDatabase } from "../../../database/replaceable-database.ts";
import { AttachmentGrantService } from "../memory/attachments/attachment-grant-service.ts";
import { AttachmentGrantStore } from "../memory/attachments/attachment-grant-store.ts";
import { AttachmentReceiptService } from "../memory/attachments/attachment-receipt-service.ts";
import { AttachmentReceiptStore } from "../memory/attachments/attachment-receipt-store.ts";
import type { AgentWorkspaceService } from "../workspace/agent-workspace-service.ts";

export interface OpenAttachmentServices {
  readonly grantService: AttachmentGrantService;
  readonly receiptService: AttachmentReceiptService;
  readonly workspaceService: AgentWorkspaceService;
}

/** What decides about attachments and what keeps their files, with their records in the newest form. */
export async function openAttachmentServices(
  dbInfra: Pick<DatabaseInfrastructure, "connectionManager" | "migrationManager">,
  eventBus: CentralEventBus,
  openWorkspaces: () => Promise<AgentWorkspaceService>,
): Promise<OpenAttachmentServices> {
  const receipts = new ReplaceableDatabase(dbInfra, eventBus, {
    database: "agent-receipts.db",
    schemaType: "agent-receipts",
    content: "The record of actions",
  });
  // Must be awaited before the stores are made, since both reach this database through connect.
  await receipts.open();
  // Both stores get this one function, so grants and receipts lie in the same database file.
  const connect = () => receipts.connect();
  return {
    grantService: new AttachmentGrantService(new AttachmentGrantStore(connect), eventBus),
    receiptService: new AttachmentReceiptService(new AttachmentReceiptStore(connect), eventBus),
    workspaceService: await openWorkspaces(),
  };
}
