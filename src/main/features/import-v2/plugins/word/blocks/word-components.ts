import type { ResourceReference } from "../../../framework/resource-reference.ts";
import type { ComponentEntity } from "../../../parsing/component-entity.ts";
import { createResourceReference } from "../../../shared/vocabulary/create-resource-reference.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS, type PropertyFlags } from "../../../shared/vocabulary/property-flags.ts";
import { isLinked } from "../model/run-formatting.ts";
import type { WordParagraphNode, WordRun } from "../model/word-document-ast.ts";
import type { WordMediaResource, WordMediaResources } from "../package/extract-word-media-resources.ts";
import { createContentAddressedComponentEntity } from "./content-addressed-entity.ts";

/** The links and pictures in a paragraph. */
export function paragraphComponentEntities(
  { runs, path, index }: WordParagraphNode,
  media: WordMediaResources,
  uidsByBookmark: ReadonlyMap<string, string>,
): ComponentEntity[] {
  const links = runs.filter(isLinked);
  const pictures = runs.flatMap((run) => {
    const resource = run.type === "media" ? media.byPartPath.get(run.media.partPath) : undefined;
    return resource && run.type === "media" ? { resource, id: run.media.relationshipId } : [];
  });
  return [
    ...links.map(({ text, formatting: { url } }, number) => {
      const target_uid = url.startsWith("#") ? uidsByBookmark.get(url.slice(1)) : undefined;
      const properties = { url, title: text || url, ...(target_uid !== undefined && { target_uid }) };
      return linkComponentEntity(properties, path, number, index);
    }),
    ...pictures.map(({ resource, id }, number) => mediaComponentEntity(resource, id, number, index)),
  ];
}

function linkComponentEntity(
  properties: { readonly url: string; readonly title: string; readonly target_uid?: string },
  path: string,
  number: number,
  position: number,
): ComponentEntity {
  return {
    component_id: toComponentId("word_link", path, number),
    entity_type: EntityType.Bookmark,
    entity_subtype: "worddoc-link",
    entity_properties: properties,
    relationship: "embedded",
    source: "content",
    position_in_content: position,
    placement: "inline",
    role: "reference",
  };
}

function mediaComponentEntity(
  resource: WordMediaResource,
  relationshipId: string,
  number: number,
  positionInContent: number,
): ComponentEntity {
  const { originalName, mimeType, sizeBytes, resourceUri, sha256, dimensions, assetUri, partPath } = resource;
  const isImage = mimeType.startsWith("image/");
  return createContentAddressedComponentEntity({
    componentId: toComponentId("word_media", relationshipId, number),
    entityType: isImage ? EntityType.Image : EntityType.File,
    entitySubtype: "generic",
    entityVariant: isImage ? "worddoc-image" : "worddoc-attachment",
    filename: originalName,
    mimeType,
    sizeBytes,
    resourceUri,
    sha256,
    dimensions,
    positionInContent,
    extraProperties: { asset_uri: assetUri, package_part: partPath, relationship_id: relationshipId },
    relationship: "embedded",
    source: "content",
    placement: "inline",
    role: "media",
  });
}

const toComponentId = (kind: string, name: string, number: number): string =>
  `${kind}_${name}_${number}`.replace(/[^\w-]/g, "_");

/** One for each file that a paragraph shows, in the name of the block that stands for it. */
export function resourceReferencesForParagraph(
  { runs }: WordParagraphNode,
  blockUid: string,
  media: WordMediaResources,
): ResourceReference[] {
  const paths = new Set(runs.flatMap((run) => (run.type === "media" ? run.media.partPath : [])));
  return [...paths].flatMap((path) => {
    const resource = media.byPartPath.get(path);
    if (!resource) return [];
    const { sourcePath, originalName, mimeType, sizeBytes, sha256 } = resource;
    return createResourceReference(sourcePath, blockUid, { originalName, mimeType, sizeBytes, sha256 });
  });
}

export function propertyFlagsForRuns(runs: readonly WordRun[]): PropertyFlags {
  const files = runs.flatMap((run) => (run.type === "media" ? run.media.mimeType : []));
  return {
    ...DEFAULT_PROPERTY_FLAGS,
    hasImage: files.some((type) => type.startsWith("image/")),
    hasAttachments: files.some((type) => !type.startsWith("image/")),
    hasLink: runs.some(isLinked),
  };
}
