import type { ImporterDescriptor } from "./datasource-descriptor.ts";

/** Whether a source of the kind goes on changing on this computer, so that everybody reads it again where it lies. */
export const hasPlace = ({
  isFolderInUse,
  guide,
}: Pick<ImporterDescriptor, "isFolderInUse" | "guide">): boolean =>
  isFolderInUse === true || guide.mainFile?.isInUse === true;
