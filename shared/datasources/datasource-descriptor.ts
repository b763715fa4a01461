import type { ImportGuide } from "./import-guide.ts";
import type { PluginManifest } from "./plugin-manifest.ts";

/** The icons of data sources. A new one also goes into the window's `datasource-icons.ts`. */
export type DatasourceIcon =
  | "audio-lines"
  | "book-open"
  | "bookmark"
  | "calendar"
  | "code-xml"
  | "contact"
  | "file-text"
  | "file-type"
  | "folder-tree"
  | "hash"
  | "highlighter"
  | "mail"
  | "message-circle"
  | "message-square-text"
  | "network"
  | "notebook-text"
  | "send"
  | "square-terminal"
  | "sticky-note"
  | "table";

/**
 * How the text of blocks is read:
 * - "markdown", with its asterisks as formatting. Importers turn into it what has formatting of another kind.
 * - "plain", with every character as it stands.
 * - the dialect of one service.
 */
export type TextFormat = "markdown" | "plain" | "chatgpt" | "claude";

interface AnyDatasource {
  /**
   * Lower case, with hyphens. Vaults keep it, so it never changes. The importer's class and its line in the list of
   * importers bear the same.
   */
  readonly id: string;
  /** What people call it. */
  readonly name: string;
  readonly icon: DatasourceIcon;
  /** What lies at its top: "conversation", "conversations". */
  readonly entry: readonly [one: string, many: string];
  /** Other names that requests, schedules and older vaults have for it. */
  readonly aliases: readonly string[];
  /**
   * The importer's settings that decide what a datastore holds. An update that doesn't name them uses those of the
   * import before: else it would delete what they had brought. Never modes or places, which would replace the source.
   */
  readonly keptSettings?: readonly string[];
}

export interface ServiceDataset {
  readonly id: string;
  readonly name: string;
  /** What fetching it brings. */
  readonly brings: string;
}

interface AnyImportOption {
  /** The setting of the importer that it decides. Its source keeps it when it is one of the `keptSettings`. */
  readonly setting: string;
  readonly label: string;
  readonly hint?: string;
}

interface ImportSwitch extends AnyImportOption {
  readonly kind?: undefined;
  readonly isOnAtFirst: boolean;
}

/** Names of files and folders, one on each line. None at first. */
interface ImportNames extends AnyImportOption {
  readonly kind: "names";
}

/** How many levels of folders are read. All at first, which is null. */
interface ImportDepth extends AnyImportOption {
  readonly kind: "depth";
}

/** What the user can decide about the imports of a source. */
export type ImportOption = ImportSwitch | ImportNames | ImportDepth;

export type ImportOptionValue = boolean | readonly string[] | number | null;

/** What can be imported of a source, and how. */
export interface ImporterDescriptor {
  /** Its name in lists and logs, where that is not the source's. */
  readonly name?: string;
  /**
   * The endings of the files that it reads, without the dot before them: "md", or "habits.json" for a file that is called so
   * or "2024.habits.json". None when the whole folder or a service is read. Of mere "json", only what the guide's `mainFile`
   * names is taken for its own.
   */
  readonly supportedTypes: readonly string[];
  /**
   * What it reads: with false a file, with true only a folder, with "both" either. A file is also found in the folder or
   * archive that a service hands out: for an export with one file that matters, take false, and name it both as type and as
   * `mainFile`.
   */
  readonly supportsDirectory: boolean | "both";
  /** Whether several files may be chosen together. */
  readonly supportsMultipleFiles?: boolean;
  /**
   * Whether what is chosen may hold only a part of a source, such as one notebook. An update leaves alone what came from
   * other files. The importer tells the `sourceFile` of each entry.
   */
  readonly isInParts?: boolean;
  /**
   * What its sources follow: a place on this computer, but for "folder" only if they are made of one, or an account, as far as
   * they are fetched from the service or read by a schedule. Only what was there goes by itself when it is gone. All other
   * imports only add, and bring newer texts.
   */
  readonly follows?: "place" | "folder" | "account";
  /** Whether it reads a folder of the user's own, which goes on changing. Of a program's, the guide's `mainFile` tells. */
  readonly isFolderInUse?: boolean;
  /** Whether the importer's `countExport` tells how much was chosen, before it is imported. */
  readonly countsExports?: boolean;
  /** Reads a service on the internet, with the credentials that the user has stored for it. */
  readonly isRemote?: boolean;
  /** What the service can be asked for, as the setting `dataset`. Each makes a source of its own. */
  readonly datasets?: readonly ServiceDataset[];
  readonly options?: readonly ImportOption[];
  readonly guide: ImportGuide;
  readonly manifest: PluginManifest;
}

/** A source whose importer does not exist yet. */
export interface KnownDatasource extends AnyDatasource {
  /** Without it, every character counts. */
  readonly textFormat?: TextFormat;
  readonly importer?: undefined;
}

export interface ImportableDatasource extends AnyDatasource {
  readonly textFormat: TextFormat;
  readonly importer: ImporterDescriptor;
}

/** All that is known of a data source without running its importer. Every table of sources is made of these. */
export type DatasourceDescriptor = KnownDatasource | ImportableDatasource;
