import { hash } from "node:crypto";
import type { UserVault } from "../../../../database/vault/open-user-vault.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { AgentWorkspaceError } from "../agent-workspace-error.ts";
import type { OfProjectWorkspace } from "../project-workspace-scope.ts";
import { type FileInWorkspace, readKeepableText } from "./read-keepable-text.ts";
import type { WorkspaceFoldCoordinator } from "./workspace-fold-coordinator.ts";
import { resolveWorkspaceHistoryTarget } from "./workspace-region-target.ts";

export interface PresentFile extends OfProjectWorkspace, Omit<FileInWorkspace, "rootPath"> {
  readonly workspaceId: string;
}

interface TextKeeping {
  readonly getVaultDb: (vaultId: string) => Promise<Pick<UserVault, "connect">>;
  readonly coordinator: Pick<WorkspaceFoldCoordinator, "carryOver">;
}

// The folder of a workspace is named by its id, wherever it lies. Some disks write accents in a way of their own.
const FIND_TEXT = `
  SELECT 1 FROM block WHERE datastore = $datastoreId
    AND (substr(source_uid, -length($place)) = $place OR substr(source_uid, -length($apart)) = $apart)
    AND metadata ->> '$.entity.properties.hash' = $hash
    AND metadata ->> '$.original.writtenText' IS NOT NULL`;

/**
 * To be called before a file of a project's agent is overwritten or deleted: only the vault knows afterwards what it said. It
 * may have been written a moment ago, or changed with another program.
 */
export async function keepPresentText(
  file: PresentFile & FileInWorkspace,
  { getVaultDb, coordinator }: TextKeeping,
): Promise<void> {
  const { vaultId, projectId, workspaceId } = file;
  if (!(await readKeepableText(file)).isKeepable) return;
  const isNeeded = async () => !isKept(file, await getVaultDb(vaultId));
  try {
    await coordinator.carryOver({ vaultId, projectId }, workspaceId, isNeeded);
  } catch (error) {
    const message = `The present text of a file could not be kept: ${messageOf(error)}`;
    throw new AgentWorkspaceError("present_text_not_kept", message, { cause: error });
  }
}

function isKept(
  { projectId, workspaceId, logicalPath, bytes }: PresentFile,
  vault: Pick<UserVault, "connect">,
): boolean {
  const region = resolveWorkspaceHistoryTarget(vault.connect(), projectId);
  if (!region) return false;
  const { datastoreId } = region;
  const place = `/${workspaceId}/${logicalPath}`;
  const spellings = { place: place.normalize("NFC"), apart: place.normalize("NFD") };
  const text = { datastoreId, ...spellings, hash: hash("sha256", bytes, "hex") };
  return vault.connect().get(FIND_TEXT, text) !== undefined;
}
