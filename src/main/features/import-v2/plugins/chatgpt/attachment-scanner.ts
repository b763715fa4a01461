/*
 * Walks an export folder, hashes the attachments in it and records them under the keys by which
 * messages can find them. `buildFileRegistry` goes through `dalle-generations`, the root scans,
 * the `user-` folders and the `audio` folders of conversations, in that order. Each step runs in
 * `#scan` and hands single files to `#take`, which hashes them and passes them to `#collect`. All
 * steps add to the same `resourceRegistry`, `collectedResources` and entries, so a later file
 * replaces an earlier one under the same key. The `AttachmentNames` must be filled beforehand, as
 * names are looked up while files are collected.
 */
import { messageOf } from "../../../../libs/message-of.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { ResourceReference } from "../../framework/resource-reference.ts";
import { type FileHash, streamingFileHash } from "../../shared/streaming-file-hash.ts";
import { createResourceReference } from "../../shared/vocabulary/create-resource-reference.ts";
import { extractPointerFromFilename } from "./asset-pointer.ts";
import type { AttachmentNames } from "./attachment-names.ts";
import {
  type AttachmentRule,
  type ContentFlags,
  folderRule,
  hasListedExtension,
  ROOT_SCANS,
  readContent,
} from "./attachment-rules.ts";
import { ChatGptFileType } from "./chatgpt-file-type.ts";

export interface ChatGptResourceInfo {
  readonly sha256: string;
  readonly originalName: string;
  readonly mimeType: string;
  readonly sizeBytes: number;
  readonly sourcePath: string;
  readonly fileType: ChatGptFileType;
  /** The id by which messages point to the file; empty when its name doesn't tell it. */
  readonly normalizedPointer: string;
  /** Of voice recordings. */
  readonly conversationId?: string | undefined;
}

export interface ChatGptFileEntry extends ContentFlags {
  readonly uid: string;
  readonly path: string;
  readonly filename: string;
  readonly type: ChatGptFileType;
}

export interface ChatGptFileRegistry {
  readonly entries: readonly ChatGptFileEntry[];
  readonly byUid: ReadonlyMap<string, ChatGptFileEntry>;
  readonly byType: ReadonlyMap<ChatGptFileType, readonly ChatGptFileEntry[]>;
  /** Empty, like the next three: what belongs to a message is looked up in the `resourceRegistry`. */
  readonly byNormalizedPointer: ReadonlyMap<string, ChatGptFileEntry>;
  readonly byAttachmentId: ReadonlyMap<string, ChatGptFileEntry>;
  readonly byMessageId: ReadonlyMap<string, ChatGptFileEntry>;
  readonly byConversationId: ReadonlyMap<string, ChatGptFileEntry>;
}

/**
 * Takes either case, in groups of 8, 4, 4, 4 and 12 hex digits, so a folder called `11111111` is
 * no conversation.
 */
const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

/** Finds the uploads, generated images and recordings that lie loose in an export. */
export class AttachmentScanner {
  /** By the ids under which messages know the files, and by their names. */
  readonly resourceRegistry = new Map<string, ChatGptResourceInfo>();
  readonly collectedResources: ResourceReference[] = [];
  readonly #entries: ChatGptFileEntry[] = [];
  /** Of the files that two scans take. */
  readonly #hashes = new Map<string, FileHash>();
  readonly #context: PluginContext;
  readonly #names: AttachmentNames;

  constructor(context: PluginContext, names: AttachmentNames) {
    this.#context = context;
    this.#names = names;
  }

  async buildFileRegistry(directory: string): Promise<ChatGptFileRegistry> {
    const { fsApi, logger } = this.#context;
    const generations = fsApi.join(directory, "dalle-generations");
    if (await fsApi.exists(generations)) {
      await this.scanDirectory(generations, ChatGptFileType.DALLE_GENERATION);
    }
    // A file can pass two of these scans: `file-U1-notes.md` is taken as a user upload and again
    // as an extensionless file, since `.md` isn't a listed extension. It then has two entries and
    // two resources, and the registry keeps the later info.
    for (const scan of ROOT_SCANS) {
      await this.#scan(scan.subject, async () => {
        const names = await fsApi.readdir(directory);
        for (const name of names.filter(scan.takes)) {
          // The scan takes whatever has no listed extension, which lets names such as
          // `file-U1-notes.md` through; they are logged and then taken all the same.
          if (scan.expectsNoExtension && name.includes(".")) {
            logger.debug("[ChatGPT] File with unknown extension found", { filename: name });
          }
          await this.#take(directory, name, scan);
        }
      });
    }
    // Only the root scans can take a path twice, so the hashes, which also hold the first bytes of
    // their files, aren't needed any longer.
    this.#hashes.clear();
    await this.#scanUserDirectories(directory);
    await this.#scanConversationAudioDirectories(directory);

    // The returned registry gets this very array, so a later `scanDirectory` would still add to
    // its `entries`, but not to the maps built here.
    const entries = this.#entries;
    const resourcesCollected = this.collectedResources.length;
    logger.info("[ChatGPT] File registry built", {
      totalEntries: entries.length,
      resourcesCollected,
      ...countTypes(entries),
    });
    return {
      entries,
      byUid: new Map(entries.map((entry) => [entry.uid, entry])),
      byType: new Map(
        Object.values(ChatGptFileType).map((type) => [type, entries.filter((entry) => entry.type === type)]),
      ),
      byNormalizedPointer: new Map(),
      byAttachmentId: new Map(),
      byMessageId: new Map(),
      byConversationId: new Map(),
    };
  }

  /** The files that lie directly in a folder. */
  async scanDirectory(directory: string, type: ChatGptFileType, conversationId?: string): Promise<void> {
    const rule = folderRule(type);
    const scan = async () => {
      for (const name of await this.#context.fsApi.readdir(directory)) {
        await this.#take(directory, name, rule, conversationId);
      }
    };
    await this.#scan(`directory: ${directory}`, scan, "Directory scan complete");
  }

  /**
   * Each folder runs in its own `#scan` inside this one, so a folder that can't be listed doesn't
   * stop those after it. The counts of the outer scan include what the inner ones found.
   */
  async #scanUserDirectories(directory: string): Promise<void> {
    const { fsApi } = this.#context;
    await this.#scan("user directories", async () => {
      for (const name of await fsApi.readdir(directory)) {
        const path = fsApi.join(directory, name);
        if (!name.startsWith("user-") || !(await this.#isDirectory(path))) continue;
        await this.scanDirectory(path, ChatGptFileType.USER_UPLOAD);
      }
    });
  }

  async #scanConversationAudioDirectories(directory: string): Promise<void> {
    const { fsApi } = this.#context;
    await this.#scan("audio directories", async () => {
      for (const name of await fsApi.readdir(directory)) {
        const path = fsApi.join(directory, name, "audio");
        if (!UUID.test(name) || !(await this.#isDirectory(path))) continue;
        await this.scanDirectory(path, ChatGptFileType.AUDIO_RECORDING, name);
      }
    });
  }

  async #isDirectory(path: string): Promise<boolean> {
    const { fsApi } = this.#context;
    // Asks for existence first because `stat` fails on a missing path; a conversation folder
    // without `audio` would otherwise end the whole scan.
    return (await fsApi.exists(path)) && (await fsApi.stat(path)).isDirectory();
  }

  /** A folder that can't be listed costs only what lies in it. */
  async #scan(
    subject: string,
    scan: () => Promise<void>,
    doneMessage = `${subject.charAt(0).toUpperCase()}${subject.slice(1)} scanned`,
  ): Promise<void> {
    const { logger, cancellationToken } = this.#context;
    // Entries are only ever appended, so those from this index on were added by this scan.
    const before = this.#entries.length;
    try {
      await scan();
    } catch (error) {
      // Lets a cancellation through, which must not pass for a folder that couldn't be listed.
      cancellationToken.throwIfCancelled();
      logger.warn(`[ChatGPT] Failed to scan ${subject}`, { error: messageOf(error) });
      return;
    }
    const added = this.#entries.slice(before);
    const { systemGenerated, dalleGenerations, audioRecordings } = countTypes(added);
    logger.info(`[ChatGPT] ${doneMessage}`, {
      filesFound: added.length,
      datFilesFound: systemGenerated,
      imageFilesFound: dalleGenerations,
      audioFilesFound: audioRecordings,
      totalResources: this.collectedResources.length,
    });
  }

  /** A file that can't be read costs only itself. */
  async #take(directory: string, name: string, rule: AttachmentRule, conversationId?: string): Promise<void> {
    const { fsApi, logger, cancellationToken } = this.#context;
    // Stands outside the `try`, whose `catch` would log a cancellation as an unreadable file and
    // go on.
    cancellationToken.throwIfCancelled();
    const path = fsApi.join(directory, name);
    try {
      // Subfolders are passed over without a warning, while a link whose target is gone makes
      // `stat` fail and is logged below.
      if (!(await fsApi.stat(path)).isFile()) return;
      this.#collect(path, name, await this.#hash(path, name), rule, conversationId);
    } catch (error) {
      logger.warn("[ChatGPT] Failed to read an attachment", { path, error: messageOf(error) });
    }
  }

  async #hash(path: string, name: string): Promise<FileHash> {
    const known = this.#hashes.get(path);
    if (known) return known;
    const hash = await streamingFileHash(path, this.#context.fsApi);
    // A name with a listed extension fits at most one root scan, so only the others are worth
    // keeping.
    if (!hasListedExtension(name)) this.#hashes.set(path, hash);
    return hash;
  }

  #collect(
    path: string,
    filename: string,
    { sha256, sizeBytes, headBuffer }: FileHash,
    { identify, referencePrefix }: AttachmentRule,
    conversationId: string | undefined,
  ): void {
    const { type, uid, contentFlags, ...identity } = identify(filename, headBuffer);
    const ownName = this.#names.nameOf(filename);
    // Type and uid come from the name on disk in any case; a noted name changes only the original
    // name and the MIME type. `file_ab2.dat` noted as `report.docx` is called so, but its uid
    // still ends in `file_ab2.dat`.
    const { mimeType, originalName } = ownName ? readContent(ownName, headBuffer) : identity;
    const normalizedPointer = extractPointerFromFilename(filename);
    const facts = { originalName, mimeType, sizeBytes, sha256 };
    const info = { ...facts, sourcePath: path, fileType: type, normalizedPointer, conversationId };
    // `file-U1-cat.jpeg` can be found as `file-U1` and by its full name. A name that holds no id,
    // like `voice.wav`, gets only the second key, so such files don't replace each other under an
    // empty one.
    if (normalizedPointer) this.resourceRegistry.set(normalizedPointer, info);
    this.resourceRegistry.set(filename, info);
    this.#entries.push({ uid, path, filename, type, ...contentFlags });
    this.collectedResources.push(createResourceReference(path, `${referencePrefix}_${uid}`, facts));
    this.#context.logger.debug("[ChatGPT] Attachment found", {
      filename,
      sha256: `${sha256.slice(0, 16)}...`,
    });
  }
}

function countTypes(entries: readonly ChatGptFileEntry[]) {
  const count = (type: ChatGptFileType) => entries.filter((entry) => entry.type === type).length;
  return {
    dalleGenerations: count(ChatGptFileType.DALLE_GENERATION),
    userUploads: count(ChatGptFileType.USER_UPLOAD),
    systemGenerated: count(ChatGptFileType.SYSTEM_GENERATED),
    audioRecordings: count(ChatGptFileType.AUDIO_RECORDING),
  };
}
