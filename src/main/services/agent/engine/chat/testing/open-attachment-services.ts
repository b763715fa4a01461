/*
 * Builds the two services for attachments, with a database for each and a storage folder under a
 * temporary one. Tests can hand the function itself to startChats, so nothing is opened until it
 * is called.
 */
import { join } from "node:path";
import { applicationDatabase } from "../../../../../database/testing/application-database.ts";
import { tempFolder } from "../../../../../libs/testing/temp-folder.ts";
import { AttachmentGrantService } from "../../../memory/attachments/attachment-grant-service.ts";
import { AttachmentGrantStore } from "../../../memory/attachments/attachment-grant-store.ts";
import { AgentWorkspaceService } from "../../../workspace/agent-workspace-service.ts";
import { AgentWorkspaceStore } from "../../../workspace/agent-workspace-store.ts";

export async function openAttachmentServices() {
  const { connection: files } = await applicationDatabase("agent-workspace");
  const { connection: grants } = await applicationDatabase("agent-receipts");
  const storageRoot = join(tempFolder(), "agent-workspaces");
  const store = new AgentWorkspaceStore(() => files);
  // No roots are denied, and what the grant service publishes is dropped.
  return {
    workspaceService: new AgentWorkspaceService({ store, storageRoot, deniedRoots: [] }),
    grantService: new AttachmentGrantService(new AttachmentGrantStore(() => grants), { publish: () => {} }),
  };
}
