/** What the window asks about files and folders of this computer. */
export const FilesystemIpcChannel = {
  /** Lets the user choose folders, or only one when `multiple` is false. */
  SELECT_FOLDER: "select-folder",
  /** Lets the user choose files: takes a `FileSelection`, answers a `SelectedPaths`. */
  SELECT_FILES: "select-files",
  SELECT_AND_SAVE_EMBEDDING_MODEL: "local-embedding:select-and-save-gguf-file",
  SELECT_AND_SAVE_GEMMA_MODEL: "local-gemma:select-and-save-gguf-file",
  SELECT_AND_SAVE_UTILITY_MODEL: "local-gguf-utility:select-and-save-gguf-file",
  SELECT_UTILITY_MODEL: "local-gguf-utility:select-gguf-file",
  VALIDATE_AND_SAVE_UTILITY_MODEL: "local-gguf-utility:validate-and-save-gguf-file",
  GET_EMBEDDING_STATUS: "local-embedding:get-status",
  CLEAR_EMBEDDING_STATUS: "local-embedding:clear-status",
  /** Answers a `PathValidation`. */
  VALIDATE_PATH: "validate-path",
  /** Answers a `FileMetadata`. */
  GET_FILE_METADATA: "get-file-metadata",
  /** Puts the file's content on the clipboard. */
  COPY_FILE: "copy-file",
  CHOOSE_IMAGE: "choose-image",
  /** Lets the user save a copy of a file. */
  SAVE_FILE: "save-file",
  SHOW_SAVE_DIALOG: "dialog:showSaveDialog",
  WRITE_FILE: "fs:writeFile",
  ASK_FOR_PERMISSION: "ask-for-permission",
  ACCESS_PERMISSION: "access-permission",
  GET_WINDOW_URL: "fs:getWindowUrl",
  LIST_DIRECTORY_TREE: "filesystem:list-directory-tree",
  LIST_DATASTORE_RESOURCES: "filesystem:list-datastore-resources",
  LIST_EVENT_FILES: "filesystem:list-event-files",
  GET_CSV_PREVIEW: "filesystem:get-csv-preview",
} as const;

/** Which files the user may choose. */
export interface FileSelection {
  /** Of the dialog; tests answer it by this name. "Select File" or "Select Files" when none is given. */
  readonly title?: string;
  readonly multiple?: boolean;
  /** Any file when none are given. Extensions come without their dot; "*" takes every file. */
  readonly filters?: readonly { readonly name: string; readonly extensions: readonly string[] }[];
}

/** Undefined in place of it when the dialog could not be shown. */
export interface SelectedPaths {
  readonly canceled: boolean;
  readonly filePaths: readonly string[];
}

/** A file or folder with everything below it. */
export interface PathNode {
  readonly name: string;
  readonly path: string;
  /** Bytes; a folder's own, without its content. */
  readonly size: number;
  readonly createdAt: Date;
  readonly updatedAt: Date;
  readonly isDirectory: boolean;
  /** Of folders only. */
  readonly children?: PathNode[];
}

/** A path of this computer, or one that a kind of source has there. */
export interface SourcePath {
  readonly path: string;
  readonly datasource?: string | null;
  readonly fileName?: string | null;
  /** Of a folder, only so many are listed. */
  readonly mostEntries?: number;
}

export interface PathValidation {
  readonly validPath: boolean;
  readonly fullPath: string;
  /** Empty when there is nothing at the path. */
  readonly metadata: PathNode | Record<string, never>;
}

export interface FileMetadata extends Omit<PathNode, "children"> {
  /** The name's ending without its dot. */
  readonly type: string;
  readonly lastModifiedDate: Date;
}

/** What came of choosing a local model's file. Without an error the user chose none. */
export type ModelFileAnswer =
  { readonly ok: true; readonly path: string } | { readonly ok: false; readonly error?: string };

/** One file or folder in the flat list of a tree. */
export interface FileSystemUIEntry {
  readonly id: string;
  readonly name: string;
  /** What a stored file was called before. */
  readonly originalName?: string;
  readonly path: string;
  /** The ids of the folders above, the topmost first. */
  readonly pathAncestry: readonly string[];
  readonly isDirectory: boolean;
  readonly size: number;
  /** Milliseconds since the epoch. */
  readonly mtime: number;
  readonly extension: string;
  readonly mimeType?: string;
  readonly depth: number;
}

/** What came of putting a file's content on the clipboard. */
export type CopyAnswer =
  | { readonly success: true; readonly type: "text" | "image" }
  | { readonly success: false; readonly error: string };

/** Where a window finds a file of a vault. */
export type WindowUrlAnswer =
  | { readonly success: true; readonly data: { readonly windowUrl: string } }
  | { readonly success: false; readonly message: string; readonly code: string };
