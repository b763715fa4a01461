import { EntityType } from "./entity-type.ts";
import type { PropertyFlags } from "./property-flags.ts";
import { DocumentShapes, type Shape } from "./shapes.ts";

export const PROJECT_DOCUMENT_NODE_TYPES = Object.freeze([
  "paragraph",
  "heading",
  "codeBlock",
  "listItem",
  "blockquote",
  "bulletList",
  "orderedList",
  "taskList",
  "horizontalRule",
  "calloutBlock",
  "dataBlock",
  "queryBlock",
] as const);

export type ProjectDocumentNodeType = (typeof PROJECT_DOCUMENT_NODE_TYPES)[number];

type Attributes = Readonly<Record<string, unknown>>;

export interface ProjectDocumentNodeMetadata {
  readonly entityType: EntityType;
  readonly entitySubtype: string;
  readonly shape: Readonly<Shape>;
  readonly role: string;
  /** The entity's properties, read from the attributes of the editor's node. */
  readonly properties: (attributes: Attributes) => Record<string, unknown>;
  readonly propertyFlags?: Partial<Readonly<PropertyFlags>>;
}

const { item } = DocumentShapes;

/** What the block of each node of the project document's editor is. */
export const PROJECT_DOCUMENT_NODE_METADATA: Readonly<
  Record<ProjectDocumentNodeType, ProjectDocumentNodeMetadata>
> = {
  paragraph: note("paragraph", item.paragraph(), "paragraph"),
  heading: note("heading", item.heading(), "heading", ({ level }) => numbers({ heading_level: level })),
  codeBlock: {
    ...note("code-block", item.codeBlock(), "code-block", ({ language }) => texts({ language })),
    propertyFlags: { hasCodeBlock: true },
  },
  listItem: note("list-item", item.listItem(), "list-item"),
  blockquote: note("blockquote", item.blockquote(), "blockquote"),
  bulletList: note("list", documentItem("list"), "bullet-list", () => ({ list_style: "bullet" })),
  orderedList: note("list", documentItem("list"), "ordered-list", ({ start }) => ({
    list_style: "ordered",
    ...numbers({ start }),
  })),
  taskList: note("list", documentItem("list"), "task-list", () => ({ list_style: "task" })),
  horizontalRule: note("block", item.thematicBreak(), "thematic-break"),
  calloutBlock: note("block", item.callout(), "callout", ({ variant }) => texts({ variant })),
  dataBlock: note("embed", documentItem("data-block"), "data-block", ({ sourceId, sourceName }) =>
    texts({ source_id: sourceId, source_name: sourceName }),
  ),
  queryBlock: note("embed", documentItem("query-block"), "query-block", ({ query }) => texts({ query })),
};

function note(
  entitySubtype: string,
  shape: Shape,
  role: string,
  properties: ProjectDocumentNodeMetadata["properties"] = () => ({}),
): ProjectDocumentNodeMetadata {
  return { entityType: EntityType.Note, entitySubtype, shape, role, properties };
}

function documentItem(thing: string): Shape {
  return ["document", "item", thing];
}

function numbers(values: Attributes): Attributes {
  return only(values, (value) => typeof value === "number");
}

function texts(values: Attributes): Attributes {
  return only(values, (value) => typeof value === "string" && value !== "");
}

function only(values: Attributes, fits: (value: unknown) => boolean): Attributes {
  return Object.fromEntries(Object.entries(values).filter(([, value]) => fits(value)));
}
