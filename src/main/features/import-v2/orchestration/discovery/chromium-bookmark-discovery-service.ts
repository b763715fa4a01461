import { basename, join } from "node:path";
import type {
  BookmarkFileStatus,
  ChromiumBookmarkDiscoveryResponse,
  ChromiumBookmarkProfile,
} from "../../../../../../shared/imports/found-sources.ts";
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { CLEAR_TEXT_BOOKMARK_FILES, ENCRYPTED_BOOKMARK_FILES } from "./bookmark-files.ts";
import { type ChromiumBrowserCandidate, listBrowserCandidates } from "./browser-candidates.ts";
import type { SourceFiles } from "./source-files.ts";

const PROFILE_FOLDER = /^(?:Default|Guest Profile|Profile \d+)$/i;
const ENCRYPTED_ONLY_WARNING =
  "Encrypted bookmark files are present, but clear-text bookmark files were not found.";

/** "Profile 10" comes after "Profile 2". */
const inNaturalOrder = new Intl.Collator(undefined, { numeric: true }).compare;

/** Finds the profiles of browsers of the Chromium family that hold bookmarks. */
export class ChromiumBookmarkDiscoveryService {
  readonly #files: SourceFiles;
  readonly #logger: NamedLogger;

  constructor(files: SourceFiles, logger: NamedLogger) {
    this.#files = files;
    this.#logger = logger;
  }

  async discoverProfiles({
    candidates = this.getDefaultCandidates(),
  }: {
    readonly candidates?: readonly ChromiumBrowserCandidate[];
  } = {}): Promise<ChromiumBookmarkDiscoveryResponse> {
    const profiles: ChromiumBookmarkProfile[] = [];
    const errors: { rootPath: string; message: string }[] = [];
    for (const candidate of candidates) {
      const { rootPath } = candidate;
      try {
        if (!(await this.#files.checkIfFileOrFolderExists(rootPath))) continue;
        for (const profilePath of await this.listPotentialProfilePaths(rootPath)) {
          const profile = await this.inspectProfile(candidate, profilePath);
          if (profile) profiles.push(profile);
        }
      } catch (error) {
        const message = messageOf(error);
        errors.push({ rootPath, message });
        this.#logger.warn("Unable to inspect Chromium bookmark candidate root", { rootPath, error: message });
      }
    }
    return {
      profiles: profiles.sort(
        (one, other) =>
          inNaturalOrder(one.browserLabel, other.browserLabel) ||
          inNaturalOrder(one.profileLabel, other.profileLabel) ||
          inNaturalOrder(one.profilePath, other.profilePath),
      ),
      searchedRoots: candidates.map(({ rootPath }) => rootPath),
      errors,
    };
  }

  getDefaultCandidates(): ChromiumBrowserCandidate[] {
    return listBrowserCandidates(this.#files);
  }

  async listPotentialProfilePaths(rootPath: string): Promise<string[]> {
    const folders = (await this.#files.getContentsOfFolder(rootPath))
      .filter(({ isDirectory, name }) => isDirectory && PROFILE_FOLDER.test(name))
      .map(({ path }) => path)
      .sort(inNaturalOrder);
    // Some browsers have a single profile, without a folder of its own.
    return (await this.profileHasBookmarkSignal(rootPath)) ? [rootPath, ...folders] : folders;
  }

  async inspectProfile(
    { id: browserId, label: browserLabel, family, channel, rootPath }: ChromiumBrowserCandidate,
    profilePath: string,
  ): Promise<ChromiumBookmarkProfile | undefined> {
    const clearTextFiles = await this.#fileStatuses(profilePath, CLEAR_TEXT_BOOKMARK_FILES, true);
    const encryptedFiles = await this.#fileStatuses(profilePath, ENCRYPTED_BOOKMARK_FILES, false);
    const hasClearTextBookmarks = clearTextFiles.some(({ present }) => present);
    const encryptedOnly = !hasClearTextBookmarks && encryptedFiles.some(({ present }) => present);
    if (!hasClearTextBookmarks && !encryptedOnly) return undefined;
    const profileName = basename(profilePath);
    return {
      id: `${browserId}:${profileName}`,
      browserId,
      browserLabel,
      browserFamily: family,
      channel,
      userDataPath: rootPath,
      profileName,
      profileLabel: profilePath === rootPath || profileName === "Default" ? "Default profile" : profileName,
      profilePath,
      status: encryptedOnly ? "encrypted-only" : "supported",
      hasClearTextBookmarks,
      hasAccountBookmarks: clearTextFiles.some(
        ({ fileName, present }) => present && fileName === "AccountBookmarks",
      ),
      encryptedOnly,
      clearTextFiles,
      encryptedFiles,
      warnings: encryptedOnly ? [ENCRYPTED_ONLY_WARNING] : [],
    };
  }

  async profileHasBookmarkSignal(folder: string): Promise<boolean> {
    const names = [...CLEAR_TEXT_BOOKMARK_FILES, ...ENCRYPTED_BOOKMARK_FILES];
    return (await this.#fileStatuses(folder, names, true)).some(({ present }) => present);
  }

  async fileStatus(folder: string, fileName: string, supported: boolean): Promise<BookmarkFileStatus> {
    const path = join(folder, fileName);
    return { fileName, path, present: await this.#files.checkIfFileOrFolderExists(path), supported };
  }

  #fileStatuses(
    folder: string,
    fileNames: readonly string[],
    supported: boolean,
  ): Promise<BookmarkFileStatus[]> {
    return Promise.all(fileNames.map((fileName) => this.fileStatus(folder, fileName, supported)));
  }
}
