import type { FidelityUserCategory } from "../../../../../shared/fidelity/category-summary.ts";
import type { DimensionId } from "../../../../../shared/fidelity/dimension-result.ts";

/** Something that an import can preserve or lose. */
export interface FidelityDimensionDefinition {
  readonly id: DimensionId;
  readonly name: string;
  /** The question that it answers. */
  readonly description: string;
  /** What a score of 1 means. */
  readonly perfect: string;
  /** What a score of 0 means. */
  readonly zero: string;
  readonly userCategory: FidelityUserCategory;
  /** Whether an analysis may do without it. */
  readonly optional: boolean;
  /** The operation that measures it, if any does. */
  readonly diagnostic: string | null;
}

export const FIDELITY_DIMENSIONS: readonly FidelityDimensionDefinition[] = [
  {
    id: "recordMatching",
    name: "Record Matching",
    description: "Did every source record produce a root block?",
    perfect: "Every source record has a matching block",
    zero: "No source records were matched to blocks",
    userCategory: "Records",
    optional: false,
    diagnostic: "compareRecordMatching",
  },
  {
    id: "textPreservation",
    name: "Text Preservation",
    description: "Is the text content preserved after markup stripping?",
    perfect: "Character counts and word overlap match exactly",
    zero: "All text content was lost during import",
    userCategory: "Content",
    optional: false,
    diagnostic: "compareTextPreservation",
  },
  {
    id: "structuralElements",
    name: "Structural Elements",
    description: "Are headings, lists, tables, and other structures preserved?",
    perfect: "Every structural element in the source survives in the output",
    zero: "All structural elements were lost",
    userCategory: "Formatting",
    optional: false,
    diagnostic: "compareStructuralElements",
  },
  {
    id: "timestamps",
    name: "Timestamps",
    description: "Are created/modified dates preserved exactly?",
    perfect: "Every timestamp matches the source to the millisecond",
    zero: "All timestamps are wrong or missing",
    userCategory: "Dates",
    optional: false,
    diagnostic: "compareTimestamps",
  },
  {
    id: "tags",
    name: "Tags",
    description: "Are tags/labels preserved as exact string arrays?",
    perfect: "Every record has the correct set of tags",
    zero: "All tags were lost",
    userCategory: "Tags",
    optional: false,
    diagnostic: "compareTags",
  },
  {
    id: "resourceExtraction",
    name: "Resource Extraction",
    description: "Were images, audio, and attachments extracted from the source?",
    perfect: "Every binary resource in the source was extracted",
    zero: "No resources were extracted",
    userCategory: "Media",
    optional: false,
    diagnostic: "compareResources",
  },
  {
    id: "propertyFlags",
    name: "Property Flags",
    description: "Do content-type flags (hasImage, hasLink, etc.) match actual content?",
    perfect: "Every flag correctly reflects its content",
    zero: "All flags are incorrect",
    userCategory: "Content",
    optional: false,
    diagnostic: "comparePropertyFlags",
  },
  {
    id: "attributes",
    name: "Attributes",
    description: "Are format-specific properties (author, source app, URL) preserved?",
    perfect: "Every source attribute was found in block metadata",
    zero: "No attributes were preserved",
    userCategory: "Content",
    optional: false,
    diagnostic: "compareAttributes",
  },
  {
    id: "hierarchy",
    name: "Hierarchy",
    description: "Does the block tree structure match the source hierarchy?",
    perfect: "Child counts and depth match the source structure",
    zero: "Block tree structure bears no relation to the source",
    userCategory: "Formatting",
    optional: true,
    diagnostic: null,
  },
  {
    id: "entityClassification",
    name: "Entity Classification",
    description: "Are blocks classified with the correct entity type and shape?",
    perfect: "Every block has the expected type/subtype/shape",
    zero: "All blocks are misclassified",
    userCategory: "Content",
    optional: true,
    diagnostic: null,
  },
  {
    id: "schemaValidation",
    name: "Schema Validation",
    description: "Do all blocks satisfy structural constraints (IDs, refs, boundaries)?",
    perfect: "Every block passes all schema checks",
    zero: "All schema checks failed",
    userCategory: "Records",
    optional: true,
    diagnostic: null,
  },
  {
    id: "componentInventory",
    name: "Component Inventory",
    description: "Are all source components (entries, images, links, etc.) represented in blocks?",
    perfect: "Every source component is represented in blocks",
    zero: "No source components found in blocks",
    userCategory: "Records",
    optional: true,
    diagnostic: "compareComponentInventory",
  },
];

/** @uncalled For whoever knows a dimension by its id alone. */
export const FIDELITY_DIMENSIONS_BY_ID = Object.fromEntries(
  FIDELITY_DIMENSIONS.map((dimension) => [dimension.id, dimension]),
) as Readonly<Record<DimensionId, FidelityDimensionDefinition>>;

export const getDimensionsByCategory = (category: string): FidelityDimensionDefinition[] =>
  FIDELITY_DIMENSIONS.filter(({ userCategory }) => userCategory === category);
