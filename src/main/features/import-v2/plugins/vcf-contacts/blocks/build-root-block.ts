/*
 * Builds the block at the top, which stands for the whole import rather than for one file. Its
 * identifier and times are constants, so importing again gives the same ones, while its content
 * and properties follow the source and the facts that the caller has counted.
 */
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../../shared/vocabulary/property-flags.ts";
import { ListShapes } from "../../../shared/vocabulary/shapes.ts";
import type { VcfSource } from "../source/vcf-source.ts";

/** The same for every source: next month's export has another name, and a copy of it another folder. */
export const ROOT_SOURCE_UID = "vcf-archive";

/**
 * What the source doesn't carry itself. The newline style ends up only in the original metadata,
 * and the strict mode only in the processed data.
 */
interface RootFacts {
  readonly contactCount: number;
  readonly newlineStyle: string;
  readonly strictMode: boolean;
}

/** Holds all contacts. */
export function buildRootBlock(
  { sourceFileName, sourceSizeBytes, sourceMode, sourceFiles }: VcfSource,
  { contactCount, newlineStyle, strictMode }: RootFacts,
): PluginBlockOutput {
  // One name for each file, in the order of the source. Files of the same name in different
  // folders are listed twice, so that the list is as long as fileCount.
  const sourceFileNames = sourceFiles.map(({ fileName }) => fileName);
  const fileCount = sourceFiles.length;
  return {
    source_uid: ROOT_SOURCE_UID,
    content: sourceFileName,
    ctime: new Date(0),
    mtime: new Date(0),
    structure_type: "set",
    is_boundary: true,
    is_entry: false,
    container: null,
    sequence: -1,
    metadata: {
      entity: {
        type: EntityType.Archive,
        subtype: "export-archive",
        properties: {
          platform: "vcf",
          source_file_name: sourceFileName,
          source_size_bytes: sourceSizeBytes,
          contact_count: contactCount,
          source_mode: sourceMode,
          file_count: fileCount,
          source_file_names: sourceFileNames,
        },
      },
      shape: ListShapes.container.archive(),
      propertyFlags: DEFAULT_PROPERTY_FLAGS,
      original: { sourceFileName, sourceFileNames, newlineStyle, sourceMode },
      processed_data: {
        blockType: "vcf_archive",
        datasource: "vcf",
        contactCount,
        strictMode,
        sourceMode,
        fileCount,
      },
    },
  };
}
