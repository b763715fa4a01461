import { DataGridRendererChannel } from "../../../../../shared/channels/data-grid.ts";
import { ProjectEntity, ProjectIpcChannel } from "../../../../../shared/channels/projects.ts";
import { VaultEventType, VaultRendererChannel } from "../../../../../shared/channels/vault.ts";
import type { CacheInvalidation } from "../../../../../shared/data-grid/data-grid-requests.ts";
import type { OfDocument } from "../../../../../shared/projects/project-documents.ts";
import { ask } from "../../bridge/ask.ts";
import { bridge } from "../../bridge/bridge.ts";
import type { PushedEvent } from "../../bridge/use-pushed.ts";
import { writeLog } from "../../bridge/write-log.ts";
import { listVaultIdsOnDisk } from "../../queries/vaults.ts";
import { forgetSessions, sessionOf } from "./document-sessions.ts";
import { fromDraftKey } from "./draft-key.ts";
import { dropDraft, listDraftKeys } from "./kept-drafts.ts";

/** The first screen has all it needs by then. */
const AFTER_START_MS = 5000;

const DOCUMENTS: readonly string[] = [ProjectEntity.PROJECTS, ProjectEntity.BLOCKS];

/** What was written and not saved goes with its document, project or vault, whoever deletes them. */
export function followLostDocuments(): void {
  bridge.on<PushedEvent<Partial<CacheInvalidation>>>(DataGridRendererChannel.INVALIDATE, ({ data }) => {
    const { operation, entities = [] } = data;
    const isDeletion = operation === "delete" && entities.some((entity) => DOCUMENTS.includes(entity));
    if (isDeletion) void forgetLostDocuments();
  });
  bridge.on<PushedEvent>(VaultRendererChannel.VAULT_UPDATES, ({ type }) => {
    if (type === VaultEventType.VAULT_DELETED) void forgetLostDocuments();
  });
  // They may have been deleted while no window was open.
  setTimeout(() => void forgetLostDocuments().then(saveKeptDrafts), AFTER_START_MS);
}

async function forgetLostDocuments(): Promise<void> {
  try {
    const vaultIds = await listVaultIdsOnDisk();
    const isLost = async (document: OfDocument) =>
      !vaultIds.includes(document.vaultId) || (await isDeleted(document));
    await forgetSessions(isLost);
    for (const key of await listDraftKeys()) if (await isLost(fromDraftKey(key))) await dropDraft(key);
  } catch (error) {
    writeLog("warn", "Drafts of documents that are gone may still be kept", { error });
  }
}

/** What was written right before the window was closed is not to wait until somebody opens its document. */
async function saveKeptDrafts(): Promise<void> {
  const keys = await listDraftKeys().catch(() => []);
  for (const key of keys) await sessionOf(fromDraftKey(key)).refresh();
}

/** Not as long as its vault can't be read. */
async function isDeleted({ viewId, ...of }: OfDocument): Promise<boolean> {
  try {
    const { project } = await ask(ProjectIpcChannel.GET, of);
    if (!project || viewId === undefined) return !project;
    const { views } = await ask(ProjectIpcChannel.LIST_DOCUMENT_VIEWS, of);
    return !views.some(({ id }) => id === viewId);
  } catch {
    return false;
  }
}
