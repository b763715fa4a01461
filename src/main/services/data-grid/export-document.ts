import type {
  ExportDocumentRequest,
  ExportDocumentResponse,
} from "../../../../shared/data-grid/data-grid-requests.ts";
import type { Shell } from "../../../shell/api/shell.ts";
import { copyStoredFiles, type FindStoredFile } from "./copy-stored-files.ts";
import type { VaultReaders } from "./reader/vault-readers.ts";

const FORMATS = {
  markdown: { name: "Markdown", extension: "md" },
  json: { name: "JSON", extension: "json" },
  csv: { name: "CSV", extension: "csv" },
};
/** With four bytes each, these and the extension are as many as a name may have. */
const MAX_NAME_CHARS = 60;

/** Copies a document, or saves it where the user says, together with the files that it shows. */
export async function exportDocument(
  readers: Pick<VaultReaders, "read">,
  databasePath: string,
  { rootId, datastoreId, format = "markdown", action, documentTitle }: ExportDocumentRequest,
  { clipboard, dialogs }: Pick<Shell, "clipboard" | "dialogs">,
  findStoredFile: FindStoredFile,
): Promise<ExportDocumentResponse> {
  const { blocks, totalCount: blockCount } = await readers.read(databasePath, "documentStart", { rootId });
  const [root] = blocks;
  if (!root) return { success: false, blockCount: 0 };
  const document = { rootId, datastoreId, format };
  if (action === "copy") {
    await clipboard.writeText(await readers.read(databasePath, "documentText", document));
    return { success: true, blockCount };
  }
  const { name, extension } = FORMATS[format];
  const fileName = toFileName(documentTitle) || toFileName(root.content) || "document";
  const { canceled, filePath } = await dialogs.save({
    defaultPath: `${fileName}.${extension}`,
    filters: [{ name, extensions: [extension] }],
  });
  if (canceled || !filePath) return { success: true, cancelled: true, blockCount };
  const written = await readers.read(databasePath, "documentFile", { ...document, filePath });
  const missingFiles = await copyStoredFiles(filePath, written, findStoredFile);
  return { success: true, filePath, blockCount, ...(missingFiles > 0 && { missingFiles }) };
}

/** Leaves out what some system refuses in the name of a file. */
function toFileName(title = ""): string {
  const readable = title.replace(/[\p{Cc}<>:"/\\|?*]+/gu, " ").replace(/\s+/g, " ");
  return [...readable]
    .slice(0, MAX_NAME_CHARS)
    .join("")
    .replace(/^[ .]+|[ .]+$/g, "");
}
