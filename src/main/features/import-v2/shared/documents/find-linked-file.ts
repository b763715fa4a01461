import { resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { liesWithin } from "../../../../filesystem/worker/lies-within.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { DocumentPlace } from "./stored-pictures.ts";

// A single letter is a drive.
const SCHEME = /^([a-z][a-z\d+.-]+):/i;

/** Whether a link leads to a file of this computer, rather than to the internet. */
export function isLinkToFile(link: string): boolean {
  const [, scheme = "file"] = SCHEME.exec(link) ?? [];
  return scheme.toLowerCase() === "file" && !link.startsWith("//");
}

/** The file that a link in a document means. None when there is none, or when it lies outside of the source. */
export async function findLinkedFile(
  link: string,
  { folder, sourceFolder }: DocumentPlace,
  fsApi: PluginContext["fsApi"],
): Promise<string | undefined> {
  const [start, source] = [folder, sourceFolder].map((path) => fsApi.toPhysicalPath(path));
  for (const written of readingsOf(link)) {
    try {
      const path = resolve(start!, written);
      if (liesWithin(path, [source!], "read") && (await fsApi.stat(path)).isFile()) return path;
    } catch {
      // It is no path, or there is nothing at it.
    }
  }
  return undefined;
}

/** Most programs write a blank as "%20", and some a slash as a backslash. */
function readingsOf(link: string): ReadonlySet<string> {
  try {
    if (SCHEME.test(link)) return new Set([fileURLToPath(link)]);
    return new Set([decodeURIComponent(link), link, decodeURIComponent(link).replaceAll("\\", "/")]);
  } catch {
    return new Set([link]);
  }
}
