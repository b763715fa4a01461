import type { ImporterDescriptor } from "./datasource-descriptor.ts";

/** Whether a source lies at a path. Of what a program keeps, some choose the folder, others the main file in it. */
export function isSamePlace(
  sourceUri: string | null,
  path: string,
  { guide: { mainFile } }: Pick<ImporterDescriptor, "guide">,
): boolean {
  if (!sourceUri || sourceUri === path) return sourceUri === path;
  if (!mainFile?.isInUse || mainFile.folderOf) return false;
  const [place, other] = [sourceUri, path].map((each) => {
    const [, folder, name] = /^(.+)[\\/]([^\\/]+)$/.exec(each) ?? [];
    return name !== undefined && mainFile.pattern.test(name) ? folder : each;
  });
  return place === other;
}
