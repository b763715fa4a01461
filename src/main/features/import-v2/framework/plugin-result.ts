import type { PluginBlockOutput } from "./plugin-block-output.ts";
import type { ResourceReference } from "./resource-reference.ts";
import type { SourceArchiveDescriptor } from "./source-archive.ts";
import type { SourcePart } from "./source-part.ts";

export interface ResourceStreamDescriptor {
  readonly count: number;
  /** Starts from the first resource at each call. */
  readonly stream: () => AsyncIterable<ResourceReference>;
}

/** What a plugin made of its source. */
export interface PluginResult {
  /** Empty when the plugin wrote its blocks into the temporary database itself. */
  readonly blocks: readonly PluginBlockOutput[];
  /** Holds the detected version of the source as `sourceSchema`. */
  readonly metadata: Readonly<Record<string, unknown>>;
  /** An update removes nothing else. */
  readonly readParts: readonly SourcePart[];
  readonly resources?: ResourceStreamDescriptor;
  readonly pluginSupportsResources: boolean;
  readonly sourceArchive: SourceArchiveDescriptor | undefined;
  /** To be removed once the resources are copied. */
  readonly temporaryResourceDirs?: readonly string[];
  readonly processedDataSources: readonly unknown[] | undefined;
}
