/*
 * Decides whether a folder may serve as a workspace. It compares real paths, so a symbolic link is
 * judged by where it leads.
 */
import { realpath } from "node:fs/promises";
import { isInside } from "../../../filesystem/guards/is-inside.ts";

export interface WorkspaceRootCandidate {
  readonly candidatePath: string;
  /** Folders in which no agent may have its own. */
  readonly deniedRoots: readonly string[];
  readonly runtimeHomePath?: string | undefined;
  readonly writeModeEnabled: boolean;
  /** Whether earlier states of the files are kept elsewhere. */
  readonly checkpointAvailable: boolean;
}

export interface WorkspaceRootCheck {
  readonly ok: boolean;
  readonly realPath?: string;
  readonly reason?: "write_mode_requires_checkpoint" | "workspace_denied_root";
}

export async function checkWorkspaceRoot(candidate: WorkspaceRootCandidate): Promise<WorkspaceRootCheck> {
  const { candidatePath, deniedRoots, runtimeHomePath, writeModeEnabled, checkpointAvailable } = candidate;
  // Comes before the disk is touched, so this refusal has no realPath.
  if (writeModeEnabled && !checkpointAvailable)
    return { ok: false, reason: "write_mode_requires_checkpoint" };
  // Rejects if the folder does not exist, so it has to be made before the check.
  const realPath = await realpath(candidatePath);
  // An unset home is dropped as an empty path. A denied folder that cannot be resolved, perhaps
  // because it does not exist, is compared as it was given.
  const denied = await Promise.all(
    [...deniedRoots, runtimeHomePath ?? ""]
      .filter((path) => path !== "")
      .map((path) => realpath(path).catch(() => path)),
  );
  if (denied.some((folder) => isInside(folder, realPath))) {
    return { ok: false, realPath, reason: "workspace_denied_root" };
  }
  return { ok: true, realPath };
}
