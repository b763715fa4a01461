import type { ImportSource, ImportSourceFile } from "../../../../../../../shared/imports/import-input.ts";
import { getExtension } from "../../../../../filesystem/paths/mime-types.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import { nameDocuments } from "../../../shared/source-files/name-documents.ts";

export interface PdfFileDescriptor {
  readonly absolutePath: string;
  /** Unique among the chosen files. It alone names the blocks: the copy in the archive lies elsewhere. */
  readonly archiveName: string;
  readonly displayName: string;
  readonly sizeBytes: number;
  readonly mimeType: "application/pdf";
  readonly importFileIndex: number;
  readonly rootSourceUid: string;
  /** None when the file can't be examined. */
  readonly modifiedAt?: Date;
}

const PDF_TYPES: readonly string[] = ["application/pdf", "application/x-pdf", "pdf"];
const SAMPLE_FILES = 20;
const UID_START = "pdf:";

export function isPdfLike(name: string, mimeType = ""): boolean {
  return name.toLowerCase().endsWith(".pdf") || PDF_TYPES.includes(mimeType.trim().toLowerCase());
}

export function ensurePdfArchiveName(name: string): string {
  const extension = getExtension(name.replace(/^.*[/\\]/s, ""));
  return extension.toLowerCase() === ".pdf" ? `${name.slice(0, -extension.length)}.pdf` : `${name}.pdf`;
}

/** Describes the documents among the chosen files, and tells of the others. */
export async function describePdfFiles(
  source: ImportSource,
  context: PluginContext,
): Promise<PdfFileDescriptor[]> {
  const { fsApi } = context;
  const chosen = chooseFiles(source, context);
  const named = await nameDocuments(
    chosen.map(({ name, path, size }) => ({
      name: ensurePdfArchiveName((name || fsApi.basename(path) || "document").normalize("NFC")),
      sourcePath: path,
      sizeBytes: size,
    })),
    { nameOf: (uid) => uid.slice(UID_START.length), toTitle: ensurePdfArchiveName },
    context,
  );
  return Promise.all(
    named.map(async ({ name, title: displayName, sourcePath, sizeBytes }, importFileIndex) => {
      const stats = await fsApi.stat(sourcePath).catch(() => undefined);
      const archiveName = ensurePdfArchiveName(name);
      return {
        absolutePath: sourcePath,
        archiveName,
        displayName,
        mimeType: "application/pdf",
        sizeBytes: stats?.size ?? sizeBytes,
        importFileIndex,
        rootSourceUid: generatePdfRootSourceUid({ archiveName }),
        ...(stats && { modifiedAt: stats.mtime }),
      } as const;
    }),
  );
}

export const generatePdfRootSourceUid = ({ archiveName }: Pick<PdfFileDescriptor, "archiveName">): string =>
  UID_START + archiveName;

function chooseFiles(source: ImportSource, { pushWarning }: PluginContext): readonly ImportSourceFile[] {
  if (source.type === "file") return [source];
  if (source.type !== "files") throw new Error("PDF plugin requires a file or files source");
  const nameOf = ({ name, path }: ImportSourceFile) => name || path;
  const others = source.files.filter((file) => !isPdfLike(nameOf(file), file.mimeType));
  if (others.length > 0) {
    pushWarning({
      code: "PDF_NON_PDF_FILES_SKIPPED",
      message: `Skipped ${others.length} non-PDF file(s) from the selection.`,
      details: { skippedCount: others.length, sampleFiles: others.slice(0, SAMPLE_FILES).map(nameOf) },
    });
  }
  return source.files.filter((file) => !others.includes(file));
}
