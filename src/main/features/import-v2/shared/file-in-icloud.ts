import type { PluginContext } from "../framework/plugin-context.ts";
import { listNames } from "./list-names.ts";

const PLACEHOLDER = /^\.(.+)\.icloud$/;

/**
 * "letter.pdf" for ".letter.pdf.icloud": on older Macs, that stands for a file which lies in iCloud only. Nothing for all other
 * names.
 */
export const fileInICloud = (name: string): string | undefined => PLACEHOLDER.exec(name)?.[1];

export function warnOfFilesInICloud(
  paths: readonly string[],
  { pushWarning }: Pick<PluginContext, "pushWarning">,
): void {
  if (paths.length === 0) return;
  const [lie, them] = paths.length === 1 ? ["lies", "it"] : ["lie", "them"];
  pushWarning({
    code: "FILES_IN_ICLOUD",
    message: `${listNames(paths)} ${lie} in iCloud only and could not be read. You can download ${them} in the Finder.`,
    leftOut: { files: paths.length },
  });
}
