import { homedir } from "node:os";
import type { FileSystemInterface } from "../../files/file-system-interface.ts";

export interface SourcePath {
  readonly path: string;
  /** The program that the path comes from. */
  readonly datasource?: string | null;
  readonly fileName?: string | null;
}

/** Where on this computer lies what an imported program calls by a path of its own. */
export async function locateSourcePath(source: SourcePath, files: FileSystemInterface): Promise<string> {
  const path = await translate(source, files);
  const isAbsolute = path.startsWith("/") || path.startsWith("file://");
  return process.platform === "darwin" && !isAbsolute ? `/${path}` : path;
}

async function translate({ path, datasource, fileName }: SourcePath, files: FileSystemInterface) {
  switch (datasource) {
    case "iMessage":
    case "Apple Notes":
      return locateInHome(path);
    case "Roam Research": {
      if (!path.startsWith("local-asset")) return path;
      const graph = path.split("//", 2)[1]?.split("/", 1)[0] ?? "";
      const segments = ["local-graph-uploads", graph, "uploads", fileName ?? ""];
      return files.getApplicationDataLocation("roam", segments);
    }
    case "Telegram":
      return path.replace("file://", "");
    default:
      return path;
  }
}

function locateInHome(path: string): string {
  if (path.startsWith("/Users")) return path;
  if (path.startsWith("~")) return homedir() + path.slice(1);
  if (path.startsWith("file://")) return `${homedir()}/${path.slice("file://".length)}`;
  return homedir() + path;
}
