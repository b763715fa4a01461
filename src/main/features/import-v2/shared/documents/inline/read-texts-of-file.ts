import { mkdir, rm } from "node:fs/promises";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import { readWholeFile } from "../../../plugins/filesystem/walk/read-content.ts";
import { getBlockifier } from "./get-blockifier.ts";

const EPOCH = new Date(0);
const FOLDER = "compared-texts";

/** What an import of a document would bring below its title. Nothing of one that is no such document. */
export async function readTextsOfFile(
  path: string,
  blockifierKey: string | undefined,
  { fsApi }: Pick<PluginContext, "fsApi">,
): Promise<readonly string[]> {
  const blockify = blockifierKey === undefined ? undefined : await getBlockifier(blockifierKey);
  if (!blockify) return [];
  const folder = fsApi.toPhysicalPath(fsApi.join(fsApi.getTempDir(), FOLDER));
  const absolutePath = fsApi.toPhysicalPath(path);
  try {
    const { blocks } = await blockify({
      absolutePath,
      relativePath: fsApi.basename(path),
      extension: "",
      parentSourceUid: "",
      ctime: EPOCH,
      mtime: EPOCH,
      caps: {
        readBytes: readWholeFile,
        makeTempDir: async () => {
          await mkdir(folder, { recursive: true });
          return folder;
        },
      },
    });
    return blocks.map(({ content }) => content);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
