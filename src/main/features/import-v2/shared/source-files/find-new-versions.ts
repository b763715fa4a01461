import { mkdir } from "node:fs/promises";
import { messageOf } from "../../../../libs/message-of.ts";
import { pathExists } from "../../../../libs/path-exists.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { ArchivedSourceFile } from "../../framework/source-archive.ts";
import { getBlockifier } from "../documents/inline/get-blockifier.ts";
import { toPlainName } from "../to-plain-name.ts";
import { type FilePair, ownNamesOf, type SourceFile } from "./file-matches.ts";
import { neighboursIn, shareOf } from "./share-of-text.ts";
import type { TitledFile } from "./title-files.ts";

export interface ChosenDocument extends ArchivedSourceFile, SourceFile {
  readonly path: string;
}

/** Without a path, nobody knows where it lay. */
export interface EarlierDocument extends TitledFile {
  readonly title: string;
  readonly uid: string;
}

export type DocumentPair = FilePair<ChosenDocument, EarlierDocument>;

/** By which documents can be compared. */
export type DocumentParser = "markdown" | "pdf" | "word";

/** To compare a document means to read it as a whole. */
const MAX_COMPARED_BYTES = 64 * 1024 * 1024;
const HALF = 0.5;

/**
 * Of documents that are called alike, those that have half of an earlier one's text, the most alike first. What still lies
 * where it was has no new version elsewhere.
 */
export async function findNewVersions(
  namesakes: readonly DocumentPair[],
  parser: DocumentParser,
  context: PluginContext,
): Promise<readonly DocumentPair[]> {
  const found: { readonly pair: DocumentPair; readonly share: number }[] = [];
  for (const pairs of Map.groupBy(namesakes, ({ chosen }) => toPlainName(chosen.name)).values()) {
    const texts = new Map<SourceFile, ReadonlySet<string>>();
    for (const pair of pairs) {
      context.cancellationToken.throwIfCancelled();
      const { chosen, earlier } = pair;
      if (!(await mayHaveMoved(pair))) continue;
      if (!texts.has(chosen)) texts.set(chosen, neighboursIn(await readTexts(chosen, parser, context)));
      if (!texts.has(earlier)) {
        texts.set(earlier, neighboursIn(context.earlierSource!.readTexts(earlier.uid)));
      }
      const share = shareOf(texts.get(earlier)!, texts.get(chosen)!);
      if (share >= HALF) found.push({ pair, share });
    }
  }
  return found.sort((one, other) => other.share - one.share).map(({ pair }) => pair);
}

/** A browser's number makes it another one, unless the earlier one is known to be gone. */
async function mayHaveMoved({ chosen, earlier }: DocumentPair): Promise<boolean> {
  if (earlier.path === undefined) return ownNamesOf(earlier).includes(chosen.name);
  // Where that can't be told, it may still lie there.
  return !(await pathExists(earlier.path).catch(() => true));
}

/** What can't be read has nothing in common with anything. */
async function readTexts(
  { name, path: absolutePath, sizeBytes }: ChosenDocument,
  parser: DocumentParser,
  { cancellationToken, fsApi, logger }: PluginContext,
): Promise<readonly string[]> {
  if (sizeBytes > MAX_COMPARED_BYTES) return [];
  const blockify = await getBlockifier(parser);
  const folder = fsApi.toPhysicalPath(fsApi.join(fsApi.getTempDir(), "compared-documents"));
  try {
    fsApi.validateReadable(absolutePath);
    const { blocks } = await blockify!({
      absolutePath,
      relativePath: name,
      extension: "",
      parentSourceUid: "",
      ctime: new Date(0),
      mtime: new Date(0),
      caps: {
        readBytes: (path) => fsApi.readFileBuffer(path),
        makeTempDir: async () => {
          await mkdir(folder, { recursive: true });
          return folder;
        },
      },
    });
    return blocks.map(({ content }) => content);
  } catch (error) {
    cancellationToken.throwIfCancelled();
    logger.warn("A document could not be compared with an earlier one", { error: messageOf(error) });
    return [];
  }
}
