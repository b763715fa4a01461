import { element, escapeCell, lineElement, linesOf, tableRow } from "./envelope-markup.ts";
import { escapeSourceText } from "./escape-source-text.ts";
import type { PreparedSource } from "./prepare-source.ts";
import type { ProjectionMode, ProjectionRequest } from "./projection-request.ts";

type Renderer = (sources: readonly PreparedSource[], request: ProjectionRequest) => readonly string[];

const RENDERERS: Readonly<Record<ProjectionMode, Renderer>> = {
  "citation-card.v1": (sources, { metadataPolicy }) =>
    element(
      "sources",
      {},
      sources.flatMap((prepared) => {
        const { source, title, date } = prepared;
        const metadata = [
          ...lineElement("type", source.type),
          ...(metadataPolicy.includeSourceApp ? lineElement("source", source.sourceApp) : []),
          ...(metadataPolicy.includeTitle ? lineElement("title", title) : []),
          ...(metadataPolicy.includeDate === "none" ? [] : lineElement("date", date)),
        ];
        return element("source", { id: source.sourceHandle }, [
          ...element("metadata", {}, metadata),
          ...contentElement("evidence", prepared),
        ]);
      }),
    ),

  "record-card.v1": (sources, { metadataPolicy }) =>
    element(
      "records",
      {},
      sources.flatMap((prepared) => {
        const { source, title, date } = prepared;
        const attributes = {
          id: source.sourceHandle,
          type: source.type || undefined,
          source: metadataPolicy.includeSourceApp ? source.sourceApp : undefined,
          date: metadataPolicy.includeDate === "none" ? undefined : date,
        };
        return element("source", attributes, [
          ...(metadataPolicy.includeTitle ? lineElement("title", title) : []),
          ...(metadataPolicy.includeAuthor ? lineElement("author", source.author) : []),
          ...contentElement("content", prepared),
        ]);
      }),
    ),

  "retrieval-list.v1": (sources) =>
    element(
      "retrieval_results",
      { schema: tableRow("handle", "type", "date", "title", "excerpt") },
      // Whether the content is escaped has been decided before.
      sources.map((prepared) =>
        tableRow(...describingCells(prepared), escapeCell(prepared.displayContent, { isEscaped: true })),
      ),
    ),

  "comparison-table.v1": (sources) =>
    element(
      "comparison_records",
      { schema: tableRow("handle", "type", "date", "title", "key facts") },
      sources.map((prepared) =>
        tableRow(...describingCells(prepared), escapeCell(prepared.keyFacts.join("; "))),
      ),
    ),

  "timeline.v1": (sources) =>
    element(
      "timeline",
      {},
      sources.toSorted(byDate).flatMap(({ source, date, keyFacts }) => {
        const { text } = escapeSourceText(keyFacts[0] ?? source.excerpt);
        const attributes = { source: source.sourceHandle, date: date ?? "unknown", type: source.type };
        return element("event", attributes, linesOf(text));
      }),
    ),

  "classification-input.v1": (sources) =>
    element(
      "classification_items",
      {},
      sources.flatMap((prepared) =>
        element("classification_item", { id: prepared.source.sourceHandle }, [
          ...lineElement("type", prepared.source.type),
          ...lineElement("title", prepared.title),
          ...contentElement("content", prepared),
        ]),
      ),
    ),

  "extraction-input.v1": (sources) =>
    element(
      "extraction_sources",
      {},
      sources.flatMap((prepared) => {
        const { sourceHandle: id, type } = prepared.source;
        const attributes = { id, type, date: prepared.date ?? "" };
        return element("extraction_source", attributes, contentElement("content", prepared));
      }),
    ),

  "raw-json.v1": (sources, { citationPolicy, metadataPolicy: { includeInternalFields } }) => {
    const document = {
      sources: sources.map(({ source, title, date }) => ({
        handle: source.sourceHandle,
        type: source.type,
        title,
        date,
        content: source.content,
        ...((citationPolicy.exposeCanonicalBlockIdToModel || includeInternalFields) && {
          blockId: source.blockId,
        }),
        ...((citationPolicy.exposeUriToModel || includeInternalFields) && { uri: source.uri }),
      })),
    };
    // The same document, in which no text can pose as an element of the prompt around it.
    return [JSON.stringify(document, null, 2).replaceAll("<", "\\u003c")];
  },
};

/** The sources as the model reads them. */
export function renderEnvelope(sources: readonly PreparedSource[], request: ProjectionRequest): string {
  return RENDERERS[request.mode](sources, request).join("\n");
}

function contentElement(name: string, { displayContent, contentEscaped }: PreparedSource): string[] {
  const encoding = contentEscaped ? "escaped-text" : undefined;
  return element(name, { encoding }, linesOf(displayContent));
}

function describingCells({ source, date, title }: PreparedSource): string[] {
  return [source.sourceHandle, source.type, date ?? "", title ?? "Untitled"].map((text) => escapeCell(text));
}

function byDate({ date: one = "" }: PreparedSource, { date: other = "" }: PreparedSource): number {
  return Number(one > other) - Number(one < other);
}
