import { messageOf } from "../../../../../libs/message-of.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import type { ResourceReference } from "../../../framework/resource-reference.ts";
import { resourceUriOf } from "../../../packages/resource-file-name.ts";
import { resolveResourceIdentity } from "../../../shared/resource-identity.ts";
import { streamingFileHash } from "../../../shared/streaming-file-hash.ts";
import { createResourceReference } from "../../../shared/vocabulary/create-resource-reference.ts";
import type { EmbeddedEntity } from "../../ai-conversations/embedded-entity.ts";
import type { FileIdentity } from "./earlier-files.ts";

const MEDIA_FOLDERS: readonly string[] = [
  "photos",
  "videos",
  "voice_messages",
  "stickers",
  "files",
  "video_files",
  "round_video_messages",
];
const MAX_SCAN_DEPTH = 5;
const FILES_PER_PROGRESS = 100;

interface TelegramResourceEntry extends FileIdentity {
  readonly sizeBytes: number;
  /** Below the folder of the export, with slashes. */
  readonly relativePath: string;
}

/** What an earlier import has learnt of a file. */
type RecallFile = (relativePath: string, sizeBytes: number) => FileIdentity | undefined;

/** The pictures and other files that lie in an export. */
export class ExportMedia {
  readonly #folder: string;
  readonly #context: PluginContext;
  readonly #recallFile: RecallFile;
  readonly #references: ResourceReference[] = [];
  readonly #entries = new Map<string, TelegramResourceEntry>();
  readonly #entriesByName = new Map<string, TelegramResourceEntry[]>();
  /** The last message that shows a content, by its SHA-256. */
  readonly #messages = new Map<string, string>();

  #missingCount = 0;

  constructor(folder: string, context: PluginContext, recallFile: RecallFile) {
    this.#folder = folder;
    this.#context = context;
    this.#recallFile = recallFile;
  }

  /** Tells of what messages show and the export lacks. To be called once all of them were read. */
  reportMissing(): void {
    if (this.#missingCount === 0) return;
    const isOne = this.#missingCount === 1;
    this.#context.pushWarning({
      code: "MEDIA_NOT_IN_EXPORT",
      message: isOne
        ? "1 picture or other file of a message is not in the export."
        : `${this.#missingCount} pictures and other files of messages are not in the export.`,
      leftOut: { files: this.#missingCount },
    });
  }

  get count(): number {
    return this.#references.length;
  }

  /** A single chat has its media at the top, an account has folders of them for each chat. */
  async scanMediaFiles(): Promise<void> {
    const { fsApi } = this.#context;
    const chats = fsApi.join(this.#folder, "chats");
    if (await fsApi.exists(chats)) {
      for (const name of (await fsApi.readdir(chats)).toSorted()) {
        if (name.startsWith("chat_")) await this.#scanMediaFoldersOf(`chats/${name}`);
      }
    }
    await this.#scanMediaFoldersOf("");
  }

  async #scanMediaFoldersOf(folder: string): Promise<void> {
    const { fsApi } = this.#context;
    for (const name of MEDIA_FOLDERS) {
      const path = folder ? `${folder}/${name}` : name;
      if (await fsApi.exists(fsApi.join(this.#folder, path))) await this.#scanMediaDirectory(path, name);
    }
  }

  async #scanMediaDirectory(relativePath: string, mediaFolder: string, depth = 0): Promise<void> {
    const { fsApi, logger, pushWarning, cancellationToken } = this.#context;
    const dirPath = fsApi.join(this.#folder, relativePath);
    if (depth > MAX_SCAN_DEPTH) {
      logger.warn("[Telegram] Max scan depth reached, skipping", { dirPath, depth });
      return;
    }
    const names = await fsApi.readdir(dirPath).catch((error: unknown) => {
      logger.warn(`[Telegram] Error scanning directory ${dirPath}`, { error: messageOf(error) });
      const message = `Failed to scan media directory ${dirPath}: ${messageOf(error)}`;
      pushWarning({ code: "MEDIA_DIR_SCAN_ERROR", message, details: { dirPath } });
      return [];
    });
    // Each computer lists them in an order of its own.
    for (const name of names.toSorted()) {
      cancellationToken.throwIfCancelled();
      const path = `${relativePath}/${name}`;
      const filePath = fsApi.join(this.#folder, path);
      const stats = await fsApi.stat(filePath).catch((error: unknown) => {
        logger.warn(`[Telegram] Error scanning file ${filePath}`, { error: messageOf(error) });
        const message = `Failed to scan media file ${name}: ${messageOf(error)}`;
        pushWarning({ code: "MEDIA_SCAN_ERROR", message, details: { filePath }, leftOut: { files: 1 } });
      });
      if (stats?.isDirectory()) await this.#scanMediaDirectory(path, mediaFolder, depth + 1);
      else if (stats?.isFile()) await this.#take(path, name, mediaFolder, stats.size);
    }
  }

  async #take(relativePath: string, name: string, mediaFolder: string, sizeBytes: number): Promise<void> {
    const filePath = this.#context.fsApi.join(this.#folder, relativePath);
    const known = this.#recallFile(relativePath, sizeBytes);
    const entry = known
      ? { ...known, sizeBytes, relativePath }
      : await this.#identify(relativePath, name, filePath);
    if (entry) {
      this.#entries.set(relativePath, entry);
      const namesakes = this.#entriesByName.get(name);
      if (namesakes) namesakes.push(entry);
      else this.#entriesByName.set(name, [entry]);
    }
    if (this.count % FILES_PER_PROGRESS === 0) {
      this.#context.emitProgress(20, `Reading pictures and files (${this.count})`);
    }
    const { originalName, mimeType, sha256 } = entry ?? {};
    this.#references.push(
      createResourceReference(filePath, `telegram_${mediaFolder}_${name}`, {
        originalName,
        mimeType,
        sizeBytes,
        sha256,
      }),
    );
  }

  async #identify(
    relativePath: string,
    name: string,
    filePath: string,
  ): Promise<TelegramResourceEntry | undefined> {
    const { fsApi, logger, pushWarning } = this.#context;
    try {
      const { sha256, headBuffer, sizeBytes } = await streamingFileHash(filePath, fsApi);
      const { mimeType, canonicalName } = resolveResourceIdentity({ originalName: name, headBuffer });
      return { sha256, originalName: canonicalName, mimeType, sizeBytes, relativePath };
    } catch (error) {
      logger.warn(`[Telegram] Error computing SHA-256 for ${filePath}`, { error: messageOf(error) });
      const message = `Failed to compute SHA-256 for ${name}: ${messageOf(error)}`;
      pushWarning({ code: "MEDIA_HASH_ERROR", message, details: { filePath }, leftOut: { files: 1 } });
      return undefined;
    }
  }

  /** Tells the media of a message where they are stored. */
  enrichComponentEntitiesWithResourceUris(
    components: readonly EmbeddedEntity[],
    messageUid: string,
  ): readonly EmbeddedEntity[] {
    return components.map((component, index) => {
      const { location } = component.entity_properties as { location?: { path?: string } | null };
      const entry = location?.path && this.#find(location.path);
      if (!entry) {
        const recalled = this.#recall(component, index, messageUid);
        if (!recalled) this.#missingCount += 1;
        return recalled ?? component;
      }
      const { sha256, originalName, mimeType: mime_type, sizeBytes: size_bytes } = entry;
      this.#messages.set(sha256, messageUid);
      const stored = { resource_uri: resourceUriOf(sha256, originalName), sha256, mime_type, size_bytes };
      return { ...component, entity_properties: { ...component.entity_properties, ...stored } };
    });
  }

  /** A later export may have been made without the files. The vault keeps those of the earlier one. */
  #recall(component: EmbeddedEntity, index: number, messageUid: string): EmbeddedEntity | undefined {
    const earlier = this.#context.knownBlocks?.metadataOf(messageUid)?.component_entities?.[index];
    const isSame = earlier?.entity_type === component.entity_type && earlier.entity_properties?.sha256;
    return isSame ? (earlier as EmbeddedEntity) : undefined;
  }

  /** Some exports name a file by the end of its path alone, or by a longer path. */
  #find(location: string): TelegramResourceEntry | undefined {
    const path = location.replaceAll("\\", "/").replace(/^\//, "");
    const namesakes = this.#entriesByName.get(path.slice(path.lastIndexOf("/") + 1)) ?? [];
    return (
      this.#entries.get(path) ??
      namesakes.find(({ relativePath }) => relativePath.endsWith(path) || path.endsWith(relativePath))
    );
  }

  getResources(): ResourceReference[] {
    return this.#references.map((reference) => {
      const referencedBy = reference.sha256 && this.#messages.get(reference.sha256);
      return referencedBy ? { ...reference, referencedBy } : reference;
    });
  }
}
