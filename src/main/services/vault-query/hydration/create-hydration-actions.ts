/*
 * Declares what can be filled in for blocks whose ids are known. Most subjects are plain specs
 * that createBlockHydrateAction turns into actions; context has a factory of its own, as it takes
 * a depth and goes through the navigation service. In a spec, query decides what is read,
 * hitExtension what a hit has beyond the common fields, and forModels how the answer is put to a
 * model. These must be changed together.
 */
import { z } from "zod";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import type { VaultActionParts } from "../../block-navigation/vault-action-parts.ts";
import { plainHits } from "../tool-results/project-envelope-strip.ts";
import { projectHydrateContent } from "../tool-results/project-hydrate-content.ts";
import { createBlockHydrateAction, type HydrateActionSpec } from "./create-block-hydrate-action.ts";
import { createHydrateContextAction } from "./create-hydrate-context-action.ts";

const ProjectsSchema = z.array(z.object({ id: z.int(), name: z.string() }));
/**
 * A tag that only the metadata of an entry names has no id, so whoever reads these has to do
 * without one.
 */
const TagsSchema = z.array(
  z.object({ id: z.int().optional().describe("None for an imported tag"), name: z.string() }),
);

/**
 * The text is that of the block alone, which the base limitation says in every answer. An
 * annotation list that can't be parsed comes back empty, with a limitation that names the block.
 */
const CONTENT: HydrateActionSpec = {
  id: "block.hydrate.content",
  name: "Hydrate Block Content",
  description: "Read the whole text of blocks whose ids are known, with its annotations",
  forPeople: { name: "Read the whole text of entries" },
  tags: ["block", "hydrate", "content", "read"],
  baseLimitations: ["content-of-child-blocks-not-included"],
  hitExtension: {
    content: z.string(),
    goesOn: z.boolean().optional().describe("Whether the text goes on in the blocks below"),
    annotations: z.object({ marks: z.array(z.unknown()), blocks: z.array(z.unknown()) }),
  },
  query: "hydrateContent",
  forModels: { project: projectHydrateContent, readAs: "text" },
};

/**
 * Without base limitations, the list is empty when all went well. Where datastore and datasource
 * both have a key, importMetadata has the datastore's value; it is absent if neither has metadata.
 */
const PROVENANCE: HydrateActionSpec = {
  id: "block.hydrate.provenance",
  name: "Hydrate Block Provenance",
  description: "Tell from which source blocks were imported, and when",
  forPeople: { name: "See where entries come from" },
  tags: ["block", "hydrate", "provenance", "lineage", "read"],
  hitExtension: {
    datasourceId: z.int(),
    datasourceName: z.string(),
    sourceDomain: z.string().nullable(),
    sourceUri: z.string().nullable(),
    importedAt: z.string().describe("When the block's datastore was created, as ISO 8601 text in UTC"),
    importMetadata: z.record(z.string(), z.unknown()).optional(),
  },
  query: "hydrateProvenance",
  forModels: plainHits(({ hits }) => `Provenance of ${hits.length} block(s).`),
};

/**
 * Tags come from the entry, so a paragraph has those of its note. A project can cover a block
 * without its entry, when a saved search has found just that block.
 */
const MEANING: HydrateActionSpec = {
  id: "block.hydrate.meaning",
  name: "Hydrate Block Meaning",
  description:
    "Tell how the entries to which blocks belong are tagged, which projects cover them, and the blocks' kind of structure",
  forPeople: { name: "See the tags and projects of entries" },
  tags: ["block", "hydrate", "meaning", "tags", "projects", "read"],
  baseLimitations: ["tags-of-folders-not-included"],
  hitExtension: { tags: TagsSchema, projects: ProjectsSchema, structureType: z.string() },
  query: "hydrateMeaning",
  forModels: plainHits(({ hits }) => `Tags and projects of ${hits.length} block(s).`),
};

/**
 * For a row of a Word table the query adds a limitation with the row's id, as the files belong to
 * its cells.
 */
const RESOURCES: HydrateActionSpec = {
  id: "block.hydrate.resources",
  name: "Hydrate Block Resources",
  description: "List the addresses (res://…) of the stored files to which blocks refer",
  forPeople: { name: "List the files of entries" },
  tags: ["block", "hydrate", "resources", "res-uri", "read"],
  baseLimitations: ["resources-of-child-blocks-not-included"],
  hitExtension: { resources: z.array(z.string()) },
  query: "hydrateResources",
  forModels: plainHits(({ hits }) => `Stored files of ${hits.length} block(s).`),
};

/** Fills in blocks that a search, a document or a citation has named. */
export function createHydrationActions(parts: VaultActionParts): ActionDefinition[] {
  // Each call makes new definitions around the given parts, so they can be registered again with
  // other parts.
  return [
    createBlockHydrateAction(CONTENT, parts),
    createHydrateContextAction(parts),
    ...[PROVENANCE, MEANING, RESOURCES].map((spec) => createBlockHydrateAction(spec, parts)),
  ];
}
