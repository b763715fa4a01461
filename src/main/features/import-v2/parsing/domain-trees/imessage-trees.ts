import { isRecord, type PlainRecord, parseRecord } from "../../../../../../shared/values.ts";
import { BLOCK_MARKER } from "../annotation-types.ts";
import { type MediaNodeKind, mediaNodeKindForEntity } from "../augment-tree-with-metadata-media.ts";
import {
  type ComponentEntity,
  componentEntitiesOf,
  dimensionsOf,
  isMediaEntity,
} from "../component-entity.ts";
import type { ParsedTree } from "../parsed-tree.ts";
import type { SyntaxNode } from "../syntax-node.ts";
import { type DomainNode, parentNode, textNode } from "./tree-nodes.ts";

/** What an app within the messages sent. */
export interface IMessageSystemBundle {
  readonly provider: string;
  readonly payload: PlainRecord;
  readonly text: string;
}

type Metadata = PlainRecord | undefined;

/** The tree of a message that is more than text; nothing for any other. */
export function buildIMessageDomainAst(text: string, metadata: Metadata): ParsedTree | undefined {
  const bundle = readIMessageSystemBundle(text, metadata);
  if (bundle) {
    const ast = buildIMessageSystemBundleAst(bundle, metadata);
    return { type: "DomainAST", ast, tool: "custom", domain: "imessage-system-bundle" };
  }
  if (!hasIMessageAttachmentPlaceholders(text)) return undefined;
  const ast = buildIMessageAttachmentAst(text, metadata);
  return { type: "DomainAST", ast, tool: "custom", domain: "imessage-attachments" };
}

/** The text of such a message is the JSON of what the app sent: anybody could type the same. */
export function readIMessageSystemBundle(text: string, metadata: Metadata): IMessageSystemBundle | null {
  const sent = metadata?.payloadData;
  if (!isRecord(sent) || typeof sent.provider !== "string" || sent.raw === true) return null;
  const payload = parseRecord(text);
  const shown = [payload?.ldtext, payload?.an].find((words) => typeof words === "string" && words !== "");
  return payload && shown ? { provider: sent.provider, payload, text: String(shown) } : null;
}

export function buildIMessageSystemBundleAst(
  { provider, payload, text }: IMessageSystemBundle,
  metadata: Metadata,
): SyntaxNode {
  const systemBundle = { provider, ldtext: payload.ldtext, actionName: payload.an };
  return rootNode({ ...metadata, systemBundle }, [parentNode("paragraph", textNode(text))]);
}

export const hasIMessageAttachmentPlaceholders = (text: string): boolean => text.includes(BLOCK_MARKER);

/** Puts the attachments where they stand in the message, and notes in the metadata which ones the text holds. */
export function buildIMessageAttachmentAst(text: string, metadata: Metadata): SyntaxNode {
  const attachments = componentEntitiesOf(metadata).filter(isMediaEntity);
  const [first = "", ...others] = text.split(BLOCK_MARKER);
  const children = [
    ...paragraphOf(first),
    ...others.flatMap((piece, index) => [...attachmentNode(attachments[index]), ...paragraphOf(piece)]),
  ];
  if (children.length === 0) children.push(parentNode("paragraph", textNode("")));
  return rootNode({ ...metadata, attachmentPlaceholders: { count: others.length } }, children);
}

export function buildIMessageMediaNode(entity: ComponentEntity): DomainNode {
  const { entity_type: type, entity_properties, component_id } = entity;
  const properties = entity_properties ?? {};
  const { resource_uri, filename, mime_type, sha256 } = properties;
  const dimensions = dimensionsOf(properties);
  return {
    type: iMessageMediaKind(type, mime_type),
    url: resource_uri ?? "",
    alt: type === "Pdf" ? "PDF" : type,
    title: filename ?? "",
    ...dimensions,
    data: { source: "metadata", component_id, resource_uri, filename, mime_type, sha256, ...dimensions },
  };
}

export function iMessageMediaKind(entityType: string, mimeType?: string | null): MediaNodeKind {
  return mediaNodeKindForEntity(entityType, mimeType);
}

function attachmentNode(entity: ComponentEntity | undefined): DomainNode[] {
  if (!entity) return [];
  const node = buildIMessageMediaNode(entity);
  if (entity.entity_properties?.resource_uri) Object.assign(entity, { source: "content" });
  return [node];
}

const paragraphOf = (text: string): DomainNode[] =>
  text === "" ? [] : [parentNode("paragraph", textNode(text))];

const rootNode = (metadata: PlainRecord, children: readonly DomainNode[]): DomainNode => ({
  type: "root",
  metadata,
  children,
});
