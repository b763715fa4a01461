import type { ImporterDescriptor } from "./datasource-descriptor.ts";

/** Whether one import can read what several have brought. Of mail archives, for example, each takes its own. */
export const canReadTogether = ({
  supportsDirectory,
  supportsMultipleFiles,
}: Pick<ImporterDescriptor, "supportsDirectory" | "supportsMultipleFiles">): boolean =>
  supportsMultipleFiles === true || supportsDirectory === true;
