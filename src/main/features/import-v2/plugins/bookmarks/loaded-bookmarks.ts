import type { ChromiumFileSnapshot, ChromiumFileStatus } from "./bookmark-file-snapshots.ts";
import type { ChromiumDiagnostic, ChromiumParsedFile } from "./chromium-bookmark-tree.ts";
import type { ChromiumProfileMetadata } from "./chromium-profile.ts";

export type SourceMode = "profile-directory" | "archived-files";

export interface LoadedFile {
  readonly snapshot: Omit<ChromiumFileSnapshot, "rawContent">;
  readonly parsed: ChromiumParsedFile;
  readonly importable: boolean;
}

export interface LoadedBookmarks {
  readonly sourceMode: SourceMode;
  readonly profile: ChromiumProfileMetadata;
  readonly files: readonly LoadedFile[];
  readonly fileStatuses: readonly ChromiumFileStatus[];
  readonly encryptedFiles: readonly ChromiumFileStatus[];
  readonly diagnostics: readonly ChromiumDiagnostic[];
}
