import { realpath } from "node:fs/promises";
import { extname } from "node:path";
import { isInside } from "../../filesystem/guards/is-inside.ts";
import { locateAgentWorkspaces } from "../agent/workspace/locate-agent-workspaces.ts";

/** What every system shows and none runs. Which files are programs differs between them, and grows with what is installed. */
const DOCUMENTS: ReadonlySet<string> = new Set([
  ".txt",
  ".md",
  ".markdown",
  ".csv",
  ".tsv",
  ".json",
  ".yaml",
  ".yml",
  ".log",
  ".ics",
  ".vcf",
  ".pdf",
  ".rtf",
  ".docx",
  ".xlsx",
  ".pptx",
  ".odt",
  ".ods",
  ".odp",
  ".epub",
  ".eml",
  ".png",
  ".jpg",
  ".jpeg",
  ".gif",
  ".webp",
  ".bmp",
  ".tif",
  ".tiff",
  ".heic",
  ".avif",
  ".mp3",
  ".m4a",
  ".wav",
  ".ogg",
  ".flac",
  ".mp4",
  ".m4v",
  ".mov",
  ".webm",
  ".mkv",
]);

/** Whether opening a path could start something that an agent wrote, be it a script within a page. */
export async function couldRunForAgent(path: string): Promise<boolean> {
  const [folder, file] = await Promise.all([resolveLinks(locateAgentWorkspaces()), resolveLinks(path)]);
  return isInside(folder, file) && !DOCUMENTS.has(extname(file).toLowerCase());
}

const resolveLinks = (path: string): Promise<string> => realpath(path).catch(() => path);
