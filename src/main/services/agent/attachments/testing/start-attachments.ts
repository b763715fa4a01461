import { join } from "node:path";
import { vi } from "vitest";
import type { AttachmentRef } from "../../../../../../shared/agent/attachment-ref.ts";
import { MODEL_INFO } from "../../../../../../shared/models/model-table.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { startVaultActions, VAULT } from "../../../block-navigation/testing/start-vault-actions.ts";
import { AttachmentGrantService } from "../../memory/attachments/attachment-grant-service.ts";
import { AttachmentGrantStore } from "../../memory/attachments/attachment-grant-store.ts";
import { buildScopeAuthority } from "../../memory/scope/build-scope-authority.ts";
import type { ScopeParams } from "../../memory/scope/scope-params.ts";
import { AgentWorkspaceService } from "../../workspace/agent-workspace-service.ts";
import { AgentWorkspaceStore } from "../../workspace/agent-workspace-store.ts";
import { createAttachmentActions } from "../actions/create-attachment-actions.ts";
import { RunScopes } from "../actions/run-scopes.ts";
import { resolveTurnAttachments } from "../resolution/resolve-turn-attachments.ts";
import type { TurnAttachmentInput } from "../resolution/turn-attachment-input.ts";
import { provideDatabases } from "./provide-databases.ts";

/** A model that sees pictures. */
export const CAPABILITIES = MODEL_INFO.get("gpt-5.5")!.fileCapabilities;

export const underScope = (scope: ScopeParams) => ({
  scopeAuthority: buildScopeAuthority({ requestedScopeParams: scope, effectiveScopeParams: scope }),
  effectiveScopeParams: scope,
});

export const fileRef = (
  fileName: string,
  content: string | Buffer,
  mimeType = "text/plain",
): AttachmentRef => ({
  type: "file",
  pendingUpload: { fileName, mimeType, data: Buffer.from(content).toString("base64") },
});

/** A vault, and conversations to which things can be attached. */
export async function startAttachments() {
  const runScopes = new RunScopes();
  const openServices = vi.fn();
  const vault = await startVaultActions(() => createAttachmentActions({ runScopes, openServices }));
  const { dbInfra } = vault.parts;
  provideDatabases(dbInfra);
  const openDatabase = async (name: string) => {
    await dbInfra.migrationManager.migrate(`${name}.db`, name);
    return () => dbInfra.connectionManager.getConnection(`${name}.db`);
  };
  const grantService = new AttachmentGrantService(
    new AttachmentGrantStore(await openDatabase("agent-receipts")),
  );
  const workspaceService = new AgentWorkspaceService({
    store: new AgentWorkspaceStore(await openDatabase("agent-workspace")),
    storageRoot: join(tempFolder(), "agent-workspaces"),
  });
  openServices.mockResolvedValue({ grantService, workspaceService });
  const resolve = (attachmentRefs: readonly AttachmentRef[], input: Partial<TurnAttachmentInput> = {}) =>
    resolveTurnAttachments({
      attachmentRefs,
      vaultId: VAULT,
      threadId: "thread-1",
      actorId: "interactive-user",
      ...underScope({}),
      modelFileCapabilities: CAPABILITIES,
      workspaceService,
      grantService,
      hasTool: () => true,
      ...input,
    });
  return { ...vault, runScopes, grantService, workspaceService, resolve };
}
