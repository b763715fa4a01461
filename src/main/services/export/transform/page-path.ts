import { safeFileName } from "../packaging/safe-file-name.ts";

const LONGEST_NAME_CHARS = 200;
const LONGEST_EXTENSION = ".html";

/** The name of a page's file, without the extension: links between pages and the files themselves need the same one. */
export function sanitizeFilename(pageName: string): string {
  const name = pageName
    .normalize("NFC")
    .replace(/[<>:"/\\|?*]/g, "_")
    .replace(/\s+/g, "-")
    .toLowerCase()
    .replace(/^-+|-+$/g, "");
  const short = Array.from(name).slice(0, LONGEST_NAME_CHARS).join("");
  return safeFileName(short, LONGEST_EXTENSION).slice(0, -LONGEST_EXTENSION.length);
}

/** Where a page lies, seen from its neighbours. */
export function computePagePath(pageName: string, targetFormat: string): string {
  switch (targetFormat) {
    case "markdown":
      return `./${sanitizeFilename(pageName)}.md`;
    case "html":
      return `./${sanitizeFilename(pageName)}.html`;
    case "roam-json":
      return pageName;
    default:
      return sanitizeFilename(pageName);
  }
}
