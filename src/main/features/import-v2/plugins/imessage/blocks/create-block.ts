/*
 * Fills in the fields that the builders of blocks leave out, and omits additional dates and
 * metadata when there are none.
 */
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { sourceTimeOrEpoch } from "../../../framework/source-time-or-epoch.ts";

/**
 * Both times have to be named, if only as undefined, so that no caller forgets one unnoticed.
 */
type Options = Partial<Omit<PluginBlockOutput, "source_uid" | "content" | "ctime" | "mtime">> & {
  readonly ctime: Date | undefined;
  readonly mtime: Date | undefined;
};

export function createBlock(sourceUid: string, content: string, options: Options): PluginBlockOutput {
  // A block without a container is a boundary even if the caller passes false.
  const container = options.container ?? null;
  return {
    source_uid: sourceUid,
    content,
    ctime: sourceTimeOrEpoch(options.ctime),
    mtime: sourceTimeOrEpoch(options.mtime),
    structure_type: options.structure_type ?? "sequence",
    is_boundary: container === null || (options.is_boundary ?? false),
    is_entry: options.is_entry ?? false,
    container,
    sequence: options.sequence ?? 0,
    ...(options.additional_dates && { additional_dates: options.additional_dates }),
    ...(options.metadata && { metadata: options.metadata }),
  };
}
