/*
 * Turns a tree of content into React nodes by walking down it: show draws a list of nodes,
 * showNode looks up the type of an element among the marks or the blocks, and the function found
 * there calls show again for the children. These functions run inside the rendering of
 * ContentNodes, so none of them may call a hook; what needs state has to be a component of its
 * own. Embedded content can go the same way, as show is handed down to Transclusion and Component.
 * Nothing here limits the depth, which toContentTree does for the trees it builds.
 */
import type { ReactNode } from "react";
import type { TaskDates } from "../../../../shared/reading/text/date-tasks.ts";
import { recordOf } from "../../../../shared/values.ts";
import { Aside } from "./asides.tsx";
import { CodeBlock } from "./code/code-block.tsx";
import { Component } from "./components/component.tsx";
import { type ContentElement, type ContentNode, isRunningText, textOf } from "./content-tree.ts";
import { Formula, isDisplayFormula } from "./formulas/formula.tsx";
import { Citation } from "./links/citation.tsx";
import { ContentLink, PlainAddress } from "./links/content-link.tsx";
import { EntryCitation, EntryMention } from "./links/entry-mention.tsx";
import { isOnlyPicture, LinkedPicture } from "./links/linked-picture.tsx";
import { PageName } from "./links/page-name.tsx";
import { Transclusion } from "./links/transclusion.tsx";
import { Media } from "./media/media.tsx";
import { writeTaskDates } from "./write-task-dates.ts";

/**
 * The key is the place of the element among its siblings and belongs on the outermost element
 * returned, since show puts the results into a list.
 */
type Shown = (element: ContentElement, key: number) => ReactNode;

/** Draws a tree of content. Whatever isn't known is drawn as its text. */
export const ContentNodes = ({ nodes }: { nodes: readonly ContentNode[] }) => show(nodes);

// Plain functions: a document holds thousands of paragraphs, and components would cost more than what they draw.
const show = (nodes: readonly ContentNode[]): ReactNode =>
  nodes.length === 1 && typeof nodes[0] === "string"
    ? nodes[0]
    : nodes.map((node, index) => showNode(belowFormula(node, nodes[index - 1]), index));

/** A formula with lines of its own ends its line by itself. */
function belowFormula(node: ContentNode, before: ContentNode | undefined): ContentNode {
  if (typeof node !== "string" || typeof before !== "object" || before.type !== "formula") return node;
  // Takes off blanks and one line break, no more: of two line breaks behind the formula, the
  // second stays.
  return isDisplayFormula(before) ? node.replace(/^[ \t]*\n?/, "") : node;
}

function showNode(node: ContentNode, key: number): ReactNode {
  if (typeof node === "string") return node;
  // The kind decides first, since a type can stand in both maps: "citation_marker" is a line with
  // a link to a source as a block, and a citation around text as a mark.
  const types = node.kind === "mark" ? MARKS : BLOCKS;
  const shown = types.get(node.type);
  // Both maps are declared at the end, which works because nothing here draws while the module is
  // still loading.
  if (shown) return shown(node, key);
  // The text of unknown objects follows them.
  if (node.kind === "object") return null;
  // An unknown mark keeps its children in a span; blocks without an entry, "paragraph" among them,
  // are drawn as a paragraph.
  return node.kind === "mark" ? <span key={key}>{show(node.children)}</span> : showParagraph(node, key);
}

/**
 * HTML allows no block such as a list within a p, so one child that is no running text, even an
 * object in the middle of a line, makes it a div.
 */
const showParagraph: Shown = ({ children }, key) =>
  children.every(isRunningText) ? (
    <p key={key}>{show(children)}</p>
  ) : (
    <div key={key} className="content-text">
      {show(children)}
    </div>
  );

/** Below the headings of the screen. */
const HEADINGS = ["h3", "h3", "h4", "h5", "h6", "h6"] as const;

const showHeading: Shown = ({ attributes, children }, key) => {
  // A missing or unreadable level counts as 1, and others are brought into 1 to 6: 9 becomes 6.
  // The level itself goes into data-level, as levels 1 and 2 share h3, and 5 and 6 share h6.
  const level = Math.min(6, Math.max(1, Number(attributes.level) || 1));
  const Heading = HEADINGS[level - 1]!;
  return (
    <Heading key={key} data-level={level}>
      {show(children)}
    </Heading>
  );
};

/**
 * A number under "order" goes before one under "start"; without a readable one the attribute is
 * left out and the browser counts from 1.
 */
const showOrderedList: Shown = ({ attributes, children }, key) => (
  <ol
    key={key}
    dir="auto"
    start={Number(attributes.order ?? attributes.start) || undefined}
    data-loose={attributes.isLoose === true}
  >
    {show(children)}
  </ol>
);

const showListItem: Shown = ({ attributes, children }, key) => {
  const dates = attributes.dates as TaskDates | undefined;
  // The label is looked at first, so an item that has one gets no box, whatever its marker is.
  if (typeof attributes.label === "string") return showLabelledItem(attributes.label, children, key);
  // Dates are drawn for tasks with text alone, so an item that ends here shows none.
  if (attributes.markerType !== "checkbox") return <li key={key}>{show(children)}</li>;
  const isDone = attributes.isChecked === true;
  // Some notes have boxes in the middle of a text.
  return children.length === 0 ? (
    showBox(isDone, key)
  ) : (
    <li key={key} className="content-task">
      {showBox(isDone)}
      {show(children)}
      {dates && <span className="mt-0 block text-sm text-text-tertiary">{writeTaskDates(dates)}</span>}
    </li>
  );
};

/** The numbers of a contract are part of its text: other places refer to "2.1 (b)". */
const showLabelledItem = (label: string, children: readonly ContentNode[], key: number): ReactNode => (
  <li key={key} className="content-labelled">
    <span>{label}</span>
    <div>{show(children)}</div>
  </li>
);

/**
 * React holds the box to isDone, so a click changes nothing, and the negative tabIndex keeps it
 * out of the order of the Tab key. The key is needed where the box itself is one of the siblings
 * in a list, but not inside a task.
 */
const showBox = (isDone: boolean, key?: number): ReactNode => (
  <input
    key={key}
    type="checkbox"
    className="content-box"
    aria-label="Done"
    checked={isDone}
    readOnly
    tabIndex={-1}
  />
);

const showComponent: Shown = ({ attributes, children }, key) => {
  const [, state] = /^(?:\[\[)?(TODO|DONE)\b/.exec(String(attributes.componentName)) ?? [];
  if (state) return showBox(state === "DONE", key);
  // The children hold the source of the component, which the tree took out of the running text
  // behind its marker.
  return <Component key={key} source={children.map(textOf).join("")} draw={show} />;
};

const showTable: Shown = ({ attributes, children }, key) => {
  const align = Array.isArray(attributes.align) ? attributes.align : [];
  // Where nothing is said about headers, a list of alignments is taken as their sign, and the
  // first row becomes the header. An explicit false goes before that list.
  const hasHeaders =
    attributes.hasHeaders === undefined ? Array.isArray(attributes.align) : attributes.hasHeaders === true;
  // A child that is no row becomes a row with a single cell, so that its text isn't lost.
  const rows = children.map((row) =>
    typeof row === "object" && row.type === "table_row" ? row.children : [row],
  );
  return (
    <div key={key} dir="auto" className="content-table">
      <table>
        <tbody>
          {rows.map((cells, rowIndex) => {
            // A cell can also be a header by itself, in whatever row it stands.
            const isHeader = (cell: ContentNode) =>
              (hasHeaders && rowIndex === 0) ||
              (typeof cell === "object" && cell.attributes.isHeader === true);
            return (
              // biome-ignore lint/suspicious/noArrayIndexKey: the rows never change places
              <tr key={rowIndex}>
                {cells.map((cell, column) => {
                  const Cell = isHeader(cell) ? "th" : "td";
                  // A missing span becomes NaN and then undefined below, which leaves the
                  // attribute out.
                  const { colSpan, rowSpan } = typeof cell === "object" ? cell.attributes : {};
                  return (
                    <Cell
                      // biome-ignore lint/suspicious/noArrayIndexKey: the cells never change places
                      key={column}
                      colSpan={Number(colSpan) || undefined}
                      rowSpan={Number(rowSpan) || undefined}
                      data-align={align[column] ?? undefined}
                    >
                      {show(typeof cell === "object" && cell.type === "table_cell" ? cell.children : [cell])}
                    </Cell>
                  );
                })}
              </tr>
            );
          })}
        </tbody>
      </table>
    </div>
  );
};

const showCode: Shown = (element, key) => (
  <CodeBlock key={key} element={element}>
    {show(element.children)}
  </CodeBlock>
);

const showCallout: Shown = ({ attributes, children }, key) => {
  const { title, calloutType, fold, isTitled } = attributes;
  // An empty title falls through as well: "" with the type "warning" gives "Warning", once the
  // first letter is raised below.
  const name = String(title || calloutType || "Note");
  const [first, ...others] = children;
  // A title with links or formatting stands in the text.
  const hasTitle = isTitled === true && typeof first === "object";
  // Where the first child serves as the title, it is left out of the body, so that it isn't shown
  // twice.
  return (
    <Aside
      key={key}
      title={hasTitle ? show(first.children) : name[0]?.toUpperCase() + name.slice(1)}
      fold={fold as "open" | "closed" | "none"}
    >
      {show(hasTitle ? others : children)}
    </Aside>
  );
};

/** Some importers keep such texts in the attributes only. */
const showOwnText = ({ attributes, children }: ContentElement): ReactNode =>
  children.length > 0 ? show(children) : <p>{String(attributes.fullContent ?? "")}</p>;

/**
 * Goes through showOwnText, as the thoughts may stand in fullContent, with no children at all.
 */
const showThinking: Shown = (element, key) => (
  <Aside key={key} title="Thought about it">
    {showOwnText(element)}
  </Aside>
);

/**
 * Children go before inputJson, which is drawn as code where there are none.
 */
const showToolUse: Shown = ({ attributes, children }, key) => (
  <Aside key={key} title={`Used ${attributes.toolName ?? "a tool"}`}>
    {children.length === 0 && typeof attributes.inputJson === "string"
      ? showCodeText(attributes.inputJson, "json")
      : show(children)}
  </Aside>
);

const showToolResult: Shown = ({ attributes, children }, key) => {
  const tool = attributes.toolName ?? "the tool";
  return (
    <Aside key={key} title={attributes.isError === true ? `Error of ${tool}` : `Answer of ${tool}`}>
      {show(children)}
    </Aside>
  );
};

/**
 * Asks for an open aside, while thoughts and tools leave the fold to Aside.
 */
const showArtifact: Shown = ({ attributes, children }, key) => {
  const { title, command, artifactId } = attributes;
  // A change doesn't repeat the title.
  const name = command === "update" ? `Changes to ${title ?? artifactId}` : String(title ?? "Document");
  return (
    <Aside key={key} title={name} fold="open">
      {show(children)}
    </Aside>
  );
};

const showSource: Shown = ({ attributes, children }, key) => (
  <p key={key}>
    <ContentLink url={String(attributes.url ?? "")} text="">
      {String(attributes.title ?? "")}
    </ContentLink>
    {show(children)}
  </p>
);

/**
 * Builds the element by hand, in the shape the tree gives a code block, for text that comes from
 * an attribute. The result has no key, so it is meant as a single child and not for a list.
 */
const showCodeText = (text: string, language: string): ReactNode => (
  <CodeBlock element={{ kind: "block", type: "fence", attributes: { language }, children: [text] }}>
    {text}
  </CodeBlock>
);

/** Other sources have a text of CSS there, which is theirs. */
const showStyledText: Shown = ({ attributes, children }, key) => {
  // Any style but underline is dropped, while its text is kept in a span.
  const isUnderlined = recordOf(attributes.style).underline === true;
  return isUnderlined ? <u key={key}>{show(children)}</u> : <span key={key}>{show(children)}</span>;
};

/** Evernote names the colour of its marker in the CSS of the marked text. */
function markerOf({ attributes, children: [inner] }: ContentElement): string | undefined {
  // Looks no deeper than the first child; if that is plain text, there is no style to read.
  const style = typeof inner === "object" ? inner.attributes.style : undefined;
  // "--en-highlight:yellow;" gives "yellow"; a missing style becomes the text "undefined", which
  // doesn't match.
  const [, color] = /--en-highlight:\s*(\w+)/.exec(String(style)) ?? [];
  // A colour of the mark itself goes before the one from the CSS; with neither, data-color is left
  // out.
  return attributes.color ? String(attributes.color) : color;
}

const showMedia: Shown = ({ attributes }, key) => <Media key={key} attributes={attributes} />;

const showLink: Shown = ({ attributes, children }, key) => {
  // Nobody has written the note yet.
  if (attributes.url === undefined) return <span key={key}>{show(children)}</span>;
  const url = String(attributes.url ?? "");
  return isOnlyPicture(children) ? (
    <LinkedPicture key={key} url={url}>
      {show(children)}
    </LinkedPicture>
  ) : (
    <ContentLink key={key} url={url} text={children.map(textOf).join("")}>
      {show(children)}
    </ContentLink>
  );
};

/** A day in brackets is the page of that day. */
const showDate: Shown = ({ attributes, children }, key) => {
  // "[[May 1st, 2021]]" leads to the page "May 1st, 2021"; without the brackets, or without the
  // original syntax, the date stays plain text.
  const [, page] = /^\[\[(.+)\]\]$/.exec(String(attributes.originalSyntax)) ?? [];
  if (!page) return <span key={key}>{show(children)}</span>;
  return (
    <PageName key={key} name={page}>
      {show(children)}
    </PageName>
  );
};

/**
 * With a handle the children aren't drawn, as EntryCitation gets the handle alone. Otherwise a
 * mention without children passes undefined and not an empty list, which a plain check would take
 * for a given text.
 */
const showEntryMention: Shown = ({ attributes: { handle, blockId }, children }, key) =>
  typeof handle === "string" ? (
    <EntryCitation key={key} handle={handle} />
  ) : (
    <EntryMention key={key} blockId={String(blockId)}>
      {children.length > 0 ? show(children) : undefined}
    </EntryMention>
  );

/**
 * Holds blocks and objects. The types come from stored annotations, and a Map finds nothing under
 * one such as "constructor", which a plain object would inherit. An object needs an entry here to
 * be seen, since showNode draws nothing for an unknown one.
 */
const BLOCKS: ReadonlyMap<string, Shown> = new Map<string, Shown>([
  ["heading", showHeading],
  [
    "blockquote",
    ({ attributes, children }, key) => (
      // What somebody has marked keeps the colour of the marker.
      <blockquote key={key} dir="auto" data-color={attributes.color || undefined}>
        {show(children)}
      </blockquote>
    ),
  ],
  [
    "bullet_list",
    ({ attributes, children }, key) => (
      <ul key={key} dir="auto" data-loose={attributes.isLoose === true}>
        {show(children)}
      </ul>
    ),
  ],
  ["ordered_list", showOrderedList],
  ["list_item", showListItem],
  ["table", showTable],
  ["fence", showCode],
  ["code_block", showCode],
  ["callout", showCallout],
  ["thinking_block", showThinking],
  ["tool_use", showToolUse],
  ["tool_result", showToolResult],
  ["artifact", showArtifact],
  ["citation_marker", showSource],
  ["roam_component", showComponent],
  [
    "roam_attribute",
    ({ attributes }, key) => (
      <strong key={key}>
        <PageName name={String(attributes.key)}>{`${attributes.key}:`}</PageName>{" "}
      </strong>
    ),
  ],
  [
    "transclusion",
    ({ attributes, children }, key) => (
      <Transclusion
        key={key}
        address={String(attributes.target)}
        source={children.map(textOf).join("")}
        isEmbedded={attributes.renderHint === "block"}
        draw={show}
      />
    ),
  ],
  [
    "evernote_crypt",
    ({ attributes }, key) => (
      <p key={key} className="text-text-tertiary">
        Encrypted text{attributes.hint ? ` (hint: ${attributes.hint})` : ""}
      </p>
    ),
  ],
  ["thematic_break", (_, key) => <hr key={key} />],
  ["horizontal_rule", (_, key) => <hr key={key} />],
  ["media", showMedia],
  ["image", showMedia],
  [
    "evernote_media",
    // A file that is there is an attachment of the block.
    ({ attributes, children }, key) =>
      children.length > 0 ? null : (
        <span key={key} className="mx-1 text-text-tertiary">
          {/^image\b/.test(String(attributes.type)) ? "Picture" : "File"} missing from the export
        </span>
      ),
  ],
]);

/**
 * A formula is drawn from its joined text, because a search match within it cuts its source in
 * pieces: "a" and a match "b" give the source "ab", and isMatch tells Formula of the match.
 * "search_match" has no class, which sets it apart from a "highlight" of the note itself.
 */
const MARKS: ReadonlyMap<string, Shown> = new Map<string, Shown>([
  ["strong", ({ children }, key) => <strong key={key}>{show(children)}</strong>],
  ["emphasis", ({ children }, key) => <em key={key}>{show(children)}</em>],
  ["delete", ({ children }, key) => <del key={key}>{show(children)}</del>],
  ["styled_span", showStyledText],
  ["underline", ({ children }, key) => <u key={key}>{show(children)}</u>],
  ["superscript", ({ children }, key) => <sup key={key}>{show(children)}</sup>],
  ["subscript", ({ children }, key) => <sub key={key}>{show(children)}</sub>],
  ["code_inline", ({ children }, key) => <code key={key}>{show(children)}</code>],
  [
    "highlight",
    (element, key) => (
      <mark key={key} className="content-highlight" data-color={markerOf(element)}>
        {show(element.children)}
      </mark>
    ),
  ],
  [
    "formula",
    (element, key) => (
      <Formula
        key={key}
        source={textOf(element)}
        isDisplay={isDisplayFormula(element)}
        isMatch={element.children.some((child) => typeof child === "object" && child.type === "search_match")}
      />
    ),
  ],
  ["search_match", ({ children }, key) => <mark key={key}>{show(children)}</mark>],
  ["link", showLink],
  [
    "plain_address",
    ({ attributes, children }, key) => (
      <PlainAddress key={key} url={String(attributes.url)}>
        {show(children)}
      </PlainAddress>
    ),
  ],
  [
    "roam_tag",
    ({ attributes, children }, key) => (
      <PageName key={key} name={String(attributes.tag)} className="content-tag">
        #{show(children)}
      </PageName>
    ),
  ],
  ["date", showDate],
  [
    "entity_reference",
    ({ attributes, children }, key) => (
      <span key={key} title={String(attributes.category ?? "")}>
        {show(children)}
      </span>
    ),
  ],
  ["entry_mention", showEntryMention],
  [
    "citation_marker",
    ({ attributes, children }, key) => (
      <Citation key={key} citations={attributes.citations}>
        {show(children)}
      </Citation>
    ),
  ],
]);
