import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import type { DocumentRow } from "../../working-database/rows.ts";
import { readEntryFacts } from "../entry-facts.ts";
import type { MarkdownProjectionContext } from "./markdown-projection-context.ts";
import { firstText, type ProjectionRootMetadata } from "./projection-metadata.ts";

const SCHEMA = "export.markdown.projection.v1";
const COMPLETE_MODES = ["standard", "full"];
/** Readers of YAML take other words for values, or stop at signs in them. */
const PLAIN_KEY = /^(?!(?:y|n|yes|no|on|off|true|false|null)$)[a-z_][\w-]*$/i;

export interface ProjectionAggregate {
  readonly templateId: string;
  readonly rootBlockIds: readonly number[];
  readonly blockCount: number;
}

export interface FrontmatterParts {
  readonly context: MarkdownProjectionContext;
  readonly templateId: string;
  /** Of a document with a single tree. */
  readonly root?: DocumentRow;
  readonly rootMetadata?: ProjectionRootMetadata;
  /** Of a document with several trees. */
  readonly aggregate?: ProjectionAggregate;
}

/** Says in YAML where a document comes from. */
export function buildProjectionFrontmatter(parts: FrontmatterParts): string {
  const { context, templateId, root, aggregate } = parts;
  const { options, exportId, exportedAt, selectionType, datastoreId, datastoreName } = context;
  const { mode } = options.frontmatter;
  if (mode === "none") return "";
  const sections = {
    ...describeEntry(parts),
    kestrune: { schema: SCHEMA },
    projection: { profile: options.profile, template: templateId, artifact_layout: options.artifactLayout },
    ...(root && { block: { id: root._id, source_uid: root.source_uid } }),
    ...(aggregate && {
      artifact: {
        template: aggregate.templateId,
        root_block_ids: aggregate.rootBlockIds,
        block_count: aggregate.blockCount,
      },
    }),
    ...(COMPLETE_MODES.includes(mode) && {
      export: { id: exportId, exported_at: exportedAt, selection_type: selectionType },
      datastore: { id: datastoreId, name: datastoreName },
    }),
    ...describeSource(parts),
  };
  return `---\n${toYaml(sections, "")}---\n\n`;
}

function describeSource({ context, rootMetadata }: FrontmatterParts): PlainRecord {
  const { sourceMetadata } = context.options.frontmatter;
  if (sourceMetadata === "none") return {};
  const { datasource, blockType, processedData, raw } = rootMetadata ?? {};
  const model = firstText(processedData?.model_slug, processedData?.model);
  return {
    source: {
      format: context.sourceFormat,
      ...(datasource && { datasource }),
      ...(blockType && { block_type: blockType }),
      ...(model && { model }),
      ...(sourceMetadata === "full" && raw && { metadata: withoutEmpty(raw) }),
    },
  };
}

/** What people look for, and note apps read, at the top of a text. */
function describeEntry({ context, root, rootMetadata }: FrontmatterParts): PlainRecord {
  if (!root || context.options.frontmatter.sourceMetadata === "none") return {};
  return withoutEmpty({ ...readEntryFacts(root, rootMetadata?.raw ?? undefined) });
}

function withoutEmpty(record: PlainRecord): PlainRecord {
  const cleaned = Object.entries(record).map(([key, value]) => [
    key,
    isRecord(value) ? withoutEmpty(value) : value,
  ]);
  return Object.fromEntries(cleaned.filter(([, value]) => !isEmpty(value)));
}

function isEmpty(value: unknown): boolean {
  if (isRecord(value)) return Object.keys(value).length === 0;
  return value == null || value === "" || (Array.isArray(value) && value.length === 0);
}

// All texts are quoted, as JSON does it: YAML reads them the same way.
function toYaml(record: PlainRecord, margin: string): string {
  let text = "";
  for (const [name, value] of Object.entries(record)) {
    const key = margin + (PLAIN_KEY.test(name) ? name : JSON.stringify(name));
    const hasEntries = isRecord(value) && !isEmpty(value);
    text += hasEntries ? `${key}:\n${toYaml(value, `${margin}  `)}` : `${key}: ${JSON.stringify(value)}\n`;
  }
  return text;
}
