import { posix } from "node:path";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import { listNames } from "../../../shared/list-names.ts";
import { buildLocalAiTypeContainerSourceUid } from "../blocks/source-uids.ts";
import type { LocalAiFamily } from "../local-ai-families.ts";
import type { LocalAiProfile } from "../local-ai-profile.ts";
import {
  classifyLocalAiArtifact,
  familyOfFolder,
  hasSecretName,
  isInAuthoredFolder,
} from "./classify-artifact.ts";

export const LOCAL_AI_LINKS_LEFT_OUT_WARNING = "LOCAL_AI_LINKS_LEFT_OUT";
export const LOCAL_AI_SECRET_NAMES_LEFT_OUT_WARNING = "LOCAL_AI_SECRET_NAMES_LEFT_OUT";

interface Link {
  readonly path: string;
  readonly family: LocalAiFamily;
}

/** Gathers what a person may have written for an assistant and would look for in vain. */
export class LeftOutFiles {
  readonly #profile: LocalAiProfile;
  readonly #isIncluded: (family: LocalAiFamily) => boolean;
  readonly #links: Link[] = [];
  readonly #secretNames: string[] = [];

  constructor(profile: LocalAiProfile, isIncluded: (family: LocalAiFamily) => boolean) {
    this.#profile = profile;
    this.#isIncluded = isIncluded;
  }

  noteSkippedFile(relativePath: string): void {
    if (!isInAuthoredFolder(relativePath) || !hasSecretName(relativePath)) return;
    if (this.#isWanted(familyOfFolder(this.#profile, posix.dirname(relativePath)))) {
      this.#secretNames.push(relativePath);
    }
  }

  /** That leads out of the assistant's home. */
  noteLinkedFile(relativePath: string): void {
    const { action, family } = classifyLocalAiArtifact(this.#profile, relativePath);
    if (action === "skip") this.noteSkippedFile(relativePath);
    else if (action !== "unknown") this.#noteLink(relativePath, family);
  }

  /** That leads out of the assistant's home. */
  noteLinkedFolder(relativePath: string): void {
    this.#noteLink(relativePath, familyOfFolder(this.#profile, relativePath));
  }

  tell({ pushWarning }: Pick<PluginContext, "pushWarning">): void {
    const links = this.#links.map(({ path }) => path);
    const secretNames = this.#secretNames;
    if (links.length > 0) {
      pushWarning({
        code: LOCAL_AI_LINKS_LEFT_OUT_WARNING,
        message:
          links.length === 1
            ? `${listNames(links)} leads to a place outside of this folder and was left out. You can import that place as a source of its own.`
            : `${listNames(links)} lead to places outside of this folder and were left out. You can import those places as sources of their own.`,
        leftOut: { files: links.length },
      });
    }
    if (secretNames.length > 0) {
      pushWarning({
        code: LOCAL_AI_SECRET_NAMES_LEFT_OUT_WARNING,
        message:
          secretNames.length === 1
            ? `${listNames(secretNames)} was left out, since its name speaks of a secret.`
            : `${listNames(secretNames)} were left out, since their names speak of secrets.`,
        leftOut: { files: secretNames.length },
      });
    }
  }

  /** What stood where a link is now has moved, but it isn't gone. Conversations are kept in any case. */
  keepReplaced({ knownBlocks, reportUnread }: Pick<PluginContext, "knownBlocks" | "reportUnread">): void {
    const keepIn = (container: string, path: string): void => {
      for (const { uid } of knownBlocks?.childrenOf(container) ?? []) {
        const { relativePath, artifactDir } = knownBlocks?.metadataOf(uid)?.original ?? {};
        const place = String(relativePath ?? artifactDir);
        if (isIn(path, place)) reportUnread({ uid });
        else if (isIn(place, path)) keepIn(uid, path);
      }
    };
    for (const { path, family } of this.#links) {
      if (family !== "conversations") {
        keepIn(buildLocalAiTypeContainerSourceUid(this.#profile.pluginId, family), path);
      }
    }
  }

  #noteLink(path: string, family: LocalAiFamily | null): void {
    if (this.#isWanted(family)) this.#links.push({ path, family });
  }

  #isWanted(family: LocalAiFamily | null): family is LocalAiFamily {
    return family !== null && this.#isIncluded(family);
  }
}

const isIn = (folder: string, path: string): boolean => `${path}/`.startsWith(`${folder}/`);
