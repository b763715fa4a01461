import type { LocalAiArtifactClassification } from "./policy/classify-artifact.ts";

/** A file that an importer takes something from. */
export interface LocalAiRecognizedFile {
  readonly absolutePath: string;
  /** Below the assistant's home, with "/" between its parts. */
  readonly relativePath: string;
  readonly classification: LocalAiArtifactClassification;
  readonly sizeBytes?: number;
  /** ISO 8601. */
  readonly mtime: string | null;
  readonly ctime: string | null;
  readonly extension: string;
  /** Which file it is on its device. Only told, never relied on. */
  readonly fileId: string | null;
}
