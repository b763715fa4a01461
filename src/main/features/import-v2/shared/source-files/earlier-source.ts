import { basename } from "node:path";
import { parseRecord } from "../../../../../../shared/values.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { type ComponentEntity, componentEntitiesOf } from "../../parsing/component-entity.ts";
import { type NotedFile, readNotedFiles } from "./noted-files.ts";

/** An entry that lies in no other one, such as a document. */
export interface EarlierRoot {
  readonly uid: string;
  readonly title: string;
  /** The SHA-256 of its file, if the importer tells it. */
  readonly checksum: string | null;
}

interface EarlierFile {
  readonly location: string | null;
  /** The SHA-256 of its content, in hexadecimal. */
  readonly checksum: string | null;
}

const FIND_ROOTS = `
  SELECT source_uid AS uid, content AS title, iif(json_valid(metadata), metadata ->> '$.processed_data.sha256', NULL) AS checksum
  FROM block WHERE datastore = ? AND container IS NULL AND is_entry`;

const FIND_TEXTS = `
  WITH RECURSIVE part (id) AS (
    SELECT _id FROM block WHERE container = (SELECT _id FROM block WHERE datastore = ? AND source_uid = ?)
    UNION ALL
    SELECT block._id FROM part CROSS JOIN block ON block.container = part.id
  )
  SELECT content FROM part CROSS JOIN block ON block._id = part.id`;

const FIND_ENTITIES = `
  WITH RECURSIVE part (id) AS (
    SELECT _id FROM block WHERE datastore = ? AND source_uid = ?
    UNION ALL
    SELECT block._id FROM part CROSS JOIN block ON block.container = part.id
  )
  SELECT metadata FROM part CROSS JOIN block ON block._id = part.id WHERE instr(metadata, 'res://')`;

const FIND_FILE = `
  SELECT metadata ->> '$.entity.properties.location.uri' AS location, metadata ->> '$.entity.properties.hash' AS checksum
  FROM block WHERE datastore = ? AND source_uid = ? AND json_valid(metadata)`;

const SOURCE_FILES = "json_each(iif(json_valid(metadata), metadata, '{}'), '$.sourceFile')";
const IS_OF_FOLDER = `is_entry = 1
  AND (NOT EXISTS (SELECT 1 FROM ${SOURCE_FILES}) OR :folder IN (SELECT value FROM ${SOURCE_FILES}))
  AND NOT EXISTS (SELECT 1 FROM json_each(:others) WHERE substr(source_uid, 1, length(value)) = value)`;
// In a tree, only the topmost block of a folder from elsewhere tells it.
const FIND_OTHER_FOLDERS = `
  SELECT source_uid || '/' AS start FROM block
  WHERE datastore = ? AND is_entry = 0 AND is_boundary = 1 AND EXISTS (SELECT 1 FROM ${SOURCE_FILES})`;

const FIND_OTHER_PLACES = `
  SELECT DISTINCT rtrim(value, '/') || '/' AS place FROM block, ${SOURCE_FILES}
  WHERE datastore = ? AND (is_entry = 1 AND value LIKE '%/' OR is_entry = 0 AND is_boundary = 1)`;

const KEEP_FILE = "INSERT OR IGNORE INTO kept_file (name, source_uid) VALUES (?, ?)";

const FIND_FILE_NAMES = `
  SELECT metadata ->> '$.sourceFile' AS name FROM block
  WHERE datastore = ? AND is_entry = 1 AND json_valid(metadata) AND json_type(metadata, '$.sourceFile') = 'text'
  GROUP BY 1 ORDER BY count(*) DESC`;

const IS_DOCUMENT = /\.(?:md|markdown|docx|pdf)$/i;

/** What an update can ask about its source as it was before. */
export class EarlierSource {
  /** The folder or file that it was made of; "" for several files. */
  readonly place: string;
  readonly files: readonly NotedFile[];
  /** Whether it is read anew from what the archive has of it. */
  readonly isCopy: boolean;
  readonly #vault: QueryConnection;
  readonly #context: PipelineContext;
  #fileNames: readonly string[] | undefined;
  /** As JSON, how the names of all begin that lies in folders from elsewhere. */
  #otherFolders: string | undefined;

  constructor(vault: QueryConnection, context: PipelineContext) {
    this.#vault = vault;
    this.#context = context;
    const place = vault.get<{ place: string | null }>(
      "SELECT source_uri AS place FROM datastore WHERE _id = ?",
      this.#id,
    );
    this.place = place?.place ?? "";
    this.files = readNotedFiles(vault, this.#id);
    this.isCopy = isReadFromCopy(context);
  }

  get #id(): number {
    return this.#context.refs.datastoreId!;
  }

  listRoots(): readonly EarlierRoot[] {
    return this.#vault.all<EarlierRoot>(FIND_ROOTS, this.#id);
  }

  /** By which entries tell that they came from the source's own folder. Nothing when it was made of files. */
  findFolderName(): string | undefined {
    this.#fileNames ??= this.#vault.all<{ name: string }>(FIND_FILE_NAMES, this.#id).map(({ name }) => name);
    // Of a folder from elsewhere, they tell "Recipes/".
    return this.#fileNames.find((name) => !name.endsWith("/") && !IS_DOCUMENT.test(name));
  }

  /** Each of which is a document. In older vaults, only the entries tell so. */
  isMadeOfFiles(): boolean {
    if (this.findFolderName() !== undefined) return false;
    return this.files.length > 0 || this.#fileNames!.some((name) => IS_DOCUMENT.test(name));
  }

  /** How many of these blocks the vault has. */
  countKnown(uids: readonly string[]): number {
    const sql = "SELECT 1 FROM block WHERE datastore = ? AND source_uid = ?";
    return uids.filter((uid) => this.#vault.get(sql, this.#id, uid) !== undefined).length;
  }

  /** What the vault tells of the file that an entry stands for. */
  findFile(uid: string): EarlierFile | undefined {
    return this.#vault.get<EarlierFile>(FIND_FILE, this.#id, uid);
  }

  /** Those that came from its own folder. Entries of older vaults don't tell others. */
  countEntriesOfFolder(): number {
    const sql = `SELECT count(*) AS count FROM block WHERE datastore = :id AND ${IS_OF_FOLDER}`;
    return this.#vault.get<{ count: number }>(sql, this.#describeFolder())!.count;
  }

  isOfFolder(uid: string): boolean {
    const sql = `SELECT 1 FROM block WHERE datastore = :id AND ${IS_OF_FOLDER} AND source_uid = :uid`;
    return this.#vault.get(sql, { ...this.#describeFolder(), uid }) !== undefined;
  }

  /** Where folders from elsewhere have their entries: "Recipes/". */
  listOtherPlaces(): readonly string[] {
    return this.#vault.all<{ place: string }>(FIND_OTHER_PLACES, this.#id).map(({ place }) => place);
  }

  #describeFolder() {
    this.#otherFolders ??= JSON.stringify(
      this.#vault.all<{ start: string }>(FIND_OTHER_FOLDERS, this.#id).map(({ start }) => start),
    );
    return { id: this.#id, folder: this.findFolderName() ?? "", others: this.#otherFolders };
  }

  /** All that lies in an entry. */
  readTexts(uid: string): readonly string[] {
    return this.#vault.all<{ content: string }>(FIND_TEXTS, this.#id, uid).map(({ content }) => content);
  }

  /** The stored files that an entry shows. */
  listStoredFiles(uid: string): readonly ComponentEntity[] {
    return this.#vault
      .all<{ metadata: string }>(FIND_ENTITIES, this.#id, uid)
      .flatMap(({ metadata }) => componentEntitiesOf(parseRecord(metadata)))
      .filter(({ entity_properties }) => entity_properties?.resource_uri !== undefined);
  }

  /** Has the event of this import hold a stored file that the import doesn't bring. */
  keepStoredFile({ entity_properties }: ComponentEntity, blockUid: string): void {
    this.#context.tempDb.run(KEEP_FILE, basename(entity_properties!.resource_uri!), blockUid);
  }

  /** The chosen files have their names in the vault already: each is one document. */
  noteNamed(): void {
    this.#context.setRef("areFilesNamed", true);
  }

  /** The chosen folder isn't the source's own, which keeps its place. */
  notePiece(): void {
    this.#context.setRef("isPieceOfSource", true);
  }
}

/** Whoever repairs a source may have its archive read in place of it. */
export const isReadFromCopy = ({ input: { metadata } }: Pick<PipelineContext, "input">): boolean =>
  metadata?.originalSourceUri !== undefined && metadata.trigger?.startsWith("reprocess") === true;

/** Nothing for a first import. */
export function findEarlierSource(
  vault: QueryConnection,
  context: PipelineContext,
): EarlierSource | undefined {
  const { datastoreId, eventType } = context.refs;
  return datastoreId === undefined || eventType !== "update" ? undefined : new EarlierSource(vault, context);
}

/** Whether an update was made from only a piece of its source, such as a folder within it. */
export const isFromPiece = ({ refs }: Pick<PipelineContext, "refs">): boolean =>
  refs.isPieceOfSource === true;

/** Otherwise, their entries tell which earlier files they are. */
export const areFilesNamed = ({ refs }: Pick<PipelineContext, "refs">): boolean =>
  refs.areFilesNamed === true;
