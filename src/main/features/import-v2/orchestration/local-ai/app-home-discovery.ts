import { stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import {
  type LocalAiAppHomeCandidate,
  type LocalAiAppHomeDiscovery,
  LocalAiDiscoveryRequestSchema,
} from "../../../../../../shared/imports/local-ai.ts";
import { isRecord } from "../../../../../../shared/values.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { pathExists } from "../../../../libs/path-exists.ts";
import type { FileSystemInterface } from "../../../../window/files/file-system-interface.ts";
import { getLocalAiProfile, type LocalAiProfile } from "../../plugins/local-ai/local-ai-profile.ts";

export interface AppHomeProbe {
  exists(path: string): Promise<boolean>;
  stat(path: string): Promise<{ isDirectory(): boolean }>;
}

type Files = Pick<
  FileSystemInterface,
  "getOsHomeUserPath" | "checkIfFileOrFolderExists" | "getFileFolderItem"
>;

const SYSTEM: AppHomeProbe = { exists: pathExists, stat };

/** Finds the folders in which coding assistants keep their records on this machine. */
export class LocalAiAppHomeDiscoveryService {
  readonly #files: Files;

  constructor(files: Files) {
    this.#files = files;
  }

  async discoverAppHome(pluginId: string): Promise<LocalAiAppHomeDiscovery> {
    const files = this.#files;
    const { profile, searchedRoots, candidates } = await probeLocalAiAppHomeCandidates(
      getLocalAiProfile(pluginId),
      {
        homeDirectory: files.getOsHomeUserPath(),
        fs: {
          exists: async (path) => files.checkIfFileOrFolderExists(path),
          async stat(path) {
            const { isDirectory } = await files.getFileFolderItem(path);
            return { isDirectory: () => isDirectory };
          },
        },
      },
    );
    const { displayName, defaultHomeDirName } = profile;
    const errors = candidates
      .filter(({ status }) => status === "error")
      .map(({ path, error }) => ({ rootPath: path, message: error || "Unable to inspect app home" }));
    return { pluginId, displayName, defaultHomeDirName, searchedRoots, candidates, errors };
  }
}

export async function probeLocalAiAppHomeCandidates(
  profile: LocalAiProfile,
  {
    fs = SYSTEM,
    homeDirectory = homedir(),
  }: { readonly fs?: AppHomeProbe; readonly homeDirectory?: string } = {},
): Promise<{
  readonly profile: LocalAiProfile;
  readonly searchedRoots: readonly string[];
  readonly candidates: readonly LocalAiAppHomeCandidate[];
}> {
  const searchedRoots = localAiAppHomeSearchRoots(profile, homeDirectory);
  const candidates: LocalAiAppHomeCandidate[] = [];
  for (const path of searchedRoots) candidates.push(await probe(path, fs));
  return { profile, searchedRoots, candidates };
}

/** Never fails. */
export async function handleLocalAiDiscoveryRequest(
  service: Pick<LocalAiAppHomeDiscoveryService, "discoverAppHome"> | undefined,
  request: unknown,
): Promise<LocalAiAppHomeDiscovery> {
  const { success, data, error } = LocalAiDiscoveryRequestSchema.safeParse(request);
  if (!success) {
    const pluginId = isRecord(request) && typeof request.pluginId === "string" ? request.pluginId : "";
    return buildLocalAiDiscoveryError(
      pluginId,
      error.issues[0]?.message ?? "Invalid local AI discovery request",
    );
  }
  const { pluginId } = data;
  if (!service) return buildLocalAiDiscoveryError(pluginId, "Local AI discovery service unavailable");
  try {
    return await service.discoverAppHome(pluginId);
  } catch (failure) {
    return buildLocalAiDiscoveryError(pluginId, messageOf(failure));
  }
}

function buildLocalAiDiscoveryError(pluginId: string, message: string): LocalAiAppHomeDiscovery {
  return {
    pluginId,
    displayName: "",
    defaultHomeDirName: "",
    searchedRoots: [],
    candidates: [],
    errors: [{ rootPath: "", message }],
  };
}

function localAiAppHomeSearchRoots({ defaultHomeDirName }: LocalAiProfile, homeDirectory: string): string[] {
  const name = defaultHomeDirName.replace(/^\./, "");
  return [join(homeDirectory, defaultHomeDirName), join(homeDirectory, ".config", name)];
}

async function probe(path: string, fs: AppHomeProbe): Promise<LocalAiAppHomeCandidate> {
  try {
    if (!(await fs.exists(path))) return { path, exists: false, isDirectory: false, status: "missing" };
    const isDirectory = (await fs.stat(path)).isDirectory();
    return { path, exists: true, isDirectory, status: isDirectory ? "available" : "not-directory" };
  } catch (error) {
    return { path, exists: false, isDirectory: false, status: "error", error: messageOf(error) };
  }
}
