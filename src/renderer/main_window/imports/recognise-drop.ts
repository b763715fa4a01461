import type { PathNode } from "../../../../shared/channels/filesystem.ts";
import type { Importer } from "./importers.ts";
import { recogniseExport } from "./recognise-export.ts";

/** What speaks for an importer, the most telling first. */
const BY_WEIGHT = ["whole export", "main file", "kind of file", "any file", "resemblance"] as const;
type Evidence = (typeof BY_WEIGHT)[number];

/** The importers for what was dropped: those for which most speaks, and all that could read it or say what it lacks. */
export interface DropRecognition {
  readonly likely: readonly Importer[];
  readonly possible: readonly Importer[];
  /** Whether nothing but the kind of its files speaks for any of them. */
  readonly isGuess: boolean;
}

export function recogniseDrop(dropped: readonly PathNode[], importers: readonly Importer[]): DropRecognition {
  const weighed = importers.flatMap((importer) => {
    const evidence = weigh(dropped, importer);
    return evidence ? [{ importer, weight: BY_WEIGHT.indexOf(evidence) }] : [];
  });
  const best = Math.min(...weighed.map(({ weight }) => weight));
  return {
    likely: weighed.filter(({ weight }) => weight === best).map(({ importer }) => importer),
    possible: weighed.map(({ importer }) => importer),
    isGuess: BY_WEIGHT[best] === "resemblance",
  };
}

function weigh(dropped: readonly PathNode[], importer: Importer): Evidence | undefined {
  const { exports } = recogniseExport(dropped, importer);
  if (exports.length === 0) return isPartOf(dropped, importer) ? "main file" : undefined;
  if (importer.guide.mainFile) {
    if (exports.some(({ isUnmistakable }) => isUnmistakable)) return "whole export";
    return exports.some(({ isCertain }) => isCertain) ? "main file" : "resemblance";
  }
  return importer.supportedTypes.length > 0 ? "kind of file" : "any file";
}

/** Whether it is the main file of an export that only its whole folder can bring in. */
const isPartOf = (dropped: readonly PathNode[], { guide: { mainFile } }: Importer): boolean =>
  dropped.some(
    ({ name, isDirectory }) => !isDirectory && !mainFile?.folderOf && mainFile?.pattern.test(name) === true,
  );

/** Why nothing can be done with what was dropped, and what would help. */
export function explainDrop([first, ...others]: readonly PathNode[]): string {
  if (!first) return "What you dropped is not a file on this computer. Save it first, then drop the file.";
  if (/\.(zip|rar|7z|tar|t?gz)$/i.test(first.name)) {
    return `“${first.name}” is still packed. Unpack it, and drop the folder that you get.`;
  }
  if (first.isDirectory && !first.children?.length) {
    return `The folder “${first.name}” is empty, or Kestrune may not read it.`;
  }
  const what = others.length > 0 ? `“${first.name}” and what came with it` : `“${first.name}”`;
  return `There is nothing in ${what} that Kestrune can import.`;
}
