import { mkdir, readdir, rename } from "node:fs/promises";
import { dirname, join, parse } from "node:path";
import type {
  ExportDocumentRequest,
  ExportDocumentResponse,
} from "../../../../shared/data-grid/data-grid-requests.ts";
import type { Shell } from "../../../shell/api/shell.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { messageOf } from "../../libs/message-of.ts";
import { pathExists } from "../../libs/path-exists.ts";
import { nameChosenFolder } from "../export/name-chosen-folder.ts";
import type { Destination } from "../export/packaging/destination.ts";
import type { VaultReaders } from "./reader/vault-readers.ts";
import type { DocumentInVault } from "./write-markdown-document.ts";

const FORMATS = {
  markdown: { name: "Markdown", extension: "md" },
  json: { name: "JSON", extension: "json" },
  csv: { name: "CSV", extension: "csv" },
};
/** With four bytes each, these and the extension are as many as a name may have. */
const MAX_NAME_CHARS = 60;
const FILES_FOLDER = "resources";

interface DocumentExportParts {
  readonly readers: Pick<VaultReaders, "read">;
  readonly vault: DocumentInVault["vault"];
  readonly shell: Pick<Shell, "clipboard" | "dialogs">;
  readonly logger: NamedLogger;
}

/** Copies a document, or saves it where the user says, together with the files that it shows. */
export async function exportDocument(
  { readers, vault, shell, logger }: DocumentExportParts,
  { rootId, format = "markdown", action, documentTitle }: ExportDocumentRequest,
): Promise<ExportDocumentResponse> {
  const { databasePath } = vault;
  const { blocks, totalCount: blockCount } = await readers.read(databasePath, "documentStart", { rootId });
  const [root] = blocks;
  if (!root) return { success: false, blockCount: 0 };
  const document = { vault, rootId: root._id, logger };
  if (action === "copy") {
    const text =
      format === "markdown"
        ? await (await loadMarkdownWriter()).readMarkdownDocument(document)
        : await readers.read(databasePath, "documentText", { rootId, format });
    await shell.clipboard.writeText(text);
    return { success: true, blockCount };
  }
  const { name, extension } = FORMATS[format];
  const fileName = toFileName(documentTitle) || toFileName(root.content) || "document";
  const { canceled, filePath } = await shell.dialogs.save({
    defaultPath: `${fileName}.${extension}`,
    filters: [{ name, extensions: [extension] }],
  });
  if (canceled || !filePath) return { success: true, cancelled: true, blockCount };
  const missingFiles = await replaceFile(filePath, async (folder) => {
    if (format === "markdown") {
      const { writeMarkdownDocument } = await loadMarkdownWriter();
      return writeMarkdownDocument(document, folder, { movesTo: dirname(filePath) });
    }
    const path = join(folder, `document.${extension}`);
    await readers.read(databasePath, "documentFile", { rootId, format, filePath: path });
    return { path, missingFiles: 0 };
  });
  return { success: true, filePath, blockCount, ...(missingFiles > 0 && { missingFiles }) };
}

// Few people ever need the export for a single document.
const loadMarkdownWriter = () => import("./write-markdown-document.ts");

/**
 * What is there already stays until the new file is whole. Until then it lies in a folder beside it, whose name says so,
 * whatever happens meanwhile. Gives how many files are missing.
 */
async function replaceFile(
  filePath: string,
  write: (folder: string) => Promise<{ readonly path: string; readonly missingFiles: number }>,
): Promise<number> {
  const { PackageFolder } = await import("../export/packaging/package-folder.ts");
  const chosen = dirname(filePath);
  let folder: Destination | undefined;
  try {
    folder = await PackageFolder.create(chosen, parse(filePath).name);
    const { path, missingFiles } = await write(folder.path);
    await moveNewFiles(join(dirname(path), FILES_FOLDER), join(chosen, FILES_FOLDER));
    await rename(path, filePath);
    return missingFiles;
  } catch (cause) {
    throw new Error(nameChosenFolder(messageOf(cause), chosen, folder?.path), { cause });
  } finally {
    await folder?.discard();
  }
}

/** The export has given them names that no other file there has. */
async function moveNewFiles(from: string, to: string): Promise<void> {
  if (!(await pathExists(from))) return;
  await mkdir(to, { recursive: true });
  for (const name of await readdir(from)) {
    if (await pathExists(join(to, name))) throw new Error(`${join(to, name)} has just been put there`);
    await rename(join(from, name), join(to, name));
  }
}

/** Leaves out what some system refuses in the name of a file. */
function toFileName(title = ""): string {
  const readable = title.replace(/[\p{Cc}<>:"/\\|?*]+/gu, " ").replace(/\s+/g, " ");
  return [...readable]
    .slice(0, MAX_NAME_CHARS)
    .join("")
    .replace(/^[ .]+|[ .]+$/g, "");
}
