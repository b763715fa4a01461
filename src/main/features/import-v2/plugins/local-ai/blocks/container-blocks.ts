import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../../shared/vocabulary/property-flags.ts";
import { StructuralShapes } from "../../../shared/vocabulary/shapes.ts";
import { getLocalAiFamilySchema, type LocalAiFamily } from "../local-ai-families.ts";
import type { LocalAiProfile } from "../local-ai-profile.ts";
import type { LocalAiRecognizedFile } from "../recognized-file.ts";
import {
  type BlockDates,
  type LocalAiContainerDates,
  resolveLocalAiContainerDates,
} from "./container-dates.ts";
import {
  buildLocalAiRemovedContainerSourceUid,
  buildLocalAiRootSourceUid,
  buildLocalAiTypeContainerSourceUid,
} from "./source-uids.ts";

/** Of the metadata that blocks of this part carry. */
export const LOCAL_AI_ARTIFACT_SCHEMA_VERSION = 1;
export const LOCAL_AI_REMOVED_CONTAINER_BLOCK_TYPE = "local_ai_removed_container";
/** Behind everything that is still there. */
export const LOCAL_AI_REMOVED_CONTAINER_SEQUENCE = 9_999_999_999;
const REMOVED_LABEL = "Removed";

type IncludeFamilies = ReadonlySet<string> | undefined;

interface ContainerPlan extends BlockDates {
  readonly uid: string;
  readonly label: string;
  readonly container: string | null;
  readonly sequence: number;
  readonly entity: { readonly type: EntityType; readonly subtype: string };
  readonly properties: Readonly<Record<string, unknown>>;
  readonly original: Readonly<Record<string, unknown>>;
  readonly processed: { readonly blockType: string; readonly [fact: string]: unknown };
}

/** The root of everything from an assistant's home, and a container for each kind of thing in it. */
export async function buildLocalAiContainerBlocks({
  profile,
  rootPath,
  recognizedFiles,
  includeFamilies,
  fsApi,
}: {
  readonly profile: LocalAiProfile;
  readonly rootPath: string;
  readonly recognizedFiles: readonly LocalAiRecognizedFile[];
  readonly includeFamilies: IncludeFamilies;
  readonly fsApi: PluginContext["fsApi"];
}): Promise<PluginBlockOutput[]> {
  const containerDates = await resolveLocalAiContainerDates({
    fsApi,
    rootPath,
    files: recognizedFiles.map(({ classification, ctime, mtime }) => ({
      family: classification.family,
      ctime,
      mtime,
    })),
    families: selectLocalAiContainerFamilies(profile, includeFamilies),
  });
  return buildLocalAiRootAndTypeContainers(profile, { containerDates, rootPath, includeFamilies });
}

export function selectLocalAiContainerFamilies(
  { containerFamilies }: LocalAiProfile,
  includeFamilies: IncludeFamilies,
): readonly LocalAiFamily[] {
  return includeFamilies
    ? containerFamilies.filter((family) => includeFamilies.has(family))
    : containerFamilies;
}

export function buildLocalAiRootAndTypeContainers(
  profile: LocalAiProfile,
  {
    timestamp = new Date(0),
    containerDates,
    rootPath,
    includeFamilies,
  }: {
    readonly timestamp?: Date;
    readonly containerDates?: LocalAiContainerDates;
    readonly rootPath: string;
    readonly includeFamilies?: IncludeFamilies;
  },
): PluginBlockOutput[] {
  const { pluginId, displayName } = profile;
  const rootDates = containerDates?.root ?? { ctime: timestamp, mtime: timestamp };
  const rootUid = buildLocalAiRootSourceUid(pluginId);
  const root = buildContainer(pluginId, {
    ...rootDates,
    uid: rootUid,
    label: displayName,
    container: null,
    sequence: 0,
    entity: { type: EntityType.Collection, subtype: "generic" },
    properties: { rootPath },
    original: { rootPath },
    processed: { blockType: "local_ai_root" },
  });
  const families = selectLocalAiContainerFamilies(profile, includeFamilies);
  const containers = families.map((family, sequence) => {
    const { label, containerEntity } = getLocalAiFamilySchema(family);
    return buildContainer(pluginId, {
      ...(containerDates?.byFamily.get(family) ?? rootDates),
      uid: buildLocalAiTypeContainerSourceUid(pluginId, family),
      label,
      container: rootUid,
      sequence,
      entity: containerEntity,
      properties: { family },
      original: { family },
      processed: {
        blockType: "local_ai_type_container",
        family,
        schemaVersion: LOCAL_AI_ARTIFACT_SCHEMA_VERSION,
      },
    });
  });
  return [root, ...containers];
}

/** Holds the conversations whose logs are gone. */
export function buildLocalAiRemovedContainerBlock(
  pluginId: string,
  family: LocalAiFamily,
  { timestamp = new Date(0) }: { readonly timestamp?: Date } = {},
): PluginBlockOutput {
  return buildContainer(pluginId, {
    ctime: timestamp,
    mtime: timestamp,
    uid: buildLocalAiRemovedContainerSourceUid(pluginId, family),
    label: REMOVED_LABEL,
    container: buildLocalAiTypeContainerSourceUid(pluginId, family),
    sequence: LOCAL_AI_REMOVED_CONTAINER_SEQUENCE,
    entity: { type: EntityType.Collection, subtype: "generic" },
    properties: { family },
    original: { family },
    processed: { blockType: LOCAL_AI_REMOVED_CONTAINER_BLOCK_TYPE, family },
  });
}

function buildContainer(pluginId: string, plan: ContainerPlan): PluginBlockOutput {
  const { uid, label, ctime, mtime, container, sequence, entity, properties, original, processed } = plan;
  return {
    source_uid: uid,
    content: label,
    ctime,
    mtime,
    container,
    sequence,
    structure_type: "set",
    is_boundary: true,
    is_entry: false,
    metadata: {
      entity: { ...entity, properties: { name: label, ...properties } },
      shape: StructuralShapes.container.folder(),
      propertyFlags: { ...DEFAULT_PROPERTY_FLAGS },
      original: { pluginId, ...original },
      processed_data: { datasource: pluginId, ...processed },
    },
  };
}
