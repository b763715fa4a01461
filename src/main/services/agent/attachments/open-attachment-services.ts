import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { ReplaceableDatabase } from "../../../database/replaceable-database.ts";
import { AttachmentGrantService } from "../memory/attachments/attachment-grant-service.ts";
import { AttachmentGrantStore } from "../memory/attachments/attachment-grant-store.ts";
import type { AgentWorkspaceService } from "../workspace/agent-workspace-service.ts";

export interface OpenAttachmentServices {
  readonly grantService: AttachmentGrantService;
  readonly workspaceService: AgentWorkspaceService;
}

/** What decides about attachments and what keeps their files, with their records in the newest form. */
export async function openAttachmentServices(
  dbInfra: Pick<DatabaseInfrastructure, "connectionManager" | "migrationManager">,
  eventBus: CentralEventBus,
  openWorkspaces: () => Promise<AgentWorkspaceService>,
): Promise<OpenAttachmentServices> {
  const receipts = new ReplaceableDatabase(dbInfra, eventBus, {
    ...{ database: "agent-receipts.db", schemaType: "agent-receipts", content: "The record of actions" },
  });
  await receipts.open();
  return {
    grantService: new AttachmentGrantService(new AttachmentGrantStore(() => receipts.connect()), eventBus),
    workspaceService: await openWorkspaces(),
  };
}
