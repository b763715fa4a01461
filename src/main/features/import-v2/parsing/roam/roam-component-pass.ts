/*
 * Turns text in double braces into roamComponent nodes. An enclosure finder picks out the pieces,
 * parseRoamComponent splits each into type and value at the colon, and classifyRoamComponent sorts
 * the type into a kind. The node keeps the type as written, while its data holds the kind and
 * whether the component is built in.
 */
import type { MarkdownPass } from "../markdown/markdown-pass.ts";
import { enclosureFinder } from "./find-syntax.ts";
import { replaceInTexts } from "./replace-in-texts.ts";
import { type RoamLiteral, roamData } from "./roam-node.ts";

/**
 * Line breaks end the search as well, so a component has to close on the line where it opens. The
 * first "}}" closes it, even behind a second "{{".
 */
const COMPONENT = { open: "{{", close: "}}", end: /\}\}|[\n\r\u2028\u2029]/g };

const BUILT_IN_COMPONENTS = [
  "TODO",
  "DONE",
  "query",
  "embed",
  "table",
  "kanban",
  "diagram",
  "mermaid",
  "drawing",
  "excalidraw",
  "video",
  "youtube",
  "audio",
  "iframe",
  "pdf",
  "tweet",
  "twitter",
  "calc",
  "slider",
  "date",
  "pomo",
  "word-count",
  "character-count",
  "mentions",
  "children-mentions",
  "attr-table",
  "streak",
  "encrypt",
  "search",
  "alias",
  "tooltip",
  "hiccup",
  "map",
  "orphans",
  "chart",
  "or",
  "=",
  "roam/",
];

const KINDS: readonly (readonly [kind: string, test: RegExp])[] = [
  ["query", /^query|query:/],
  ["table", /^table/],
  ["kanban", /^kanban/],
  ["diagram", /^diagram/],
  ["todo", /^(?:todo|done)$/],
  ["date", /^date|date:/],
];

export interface RoamComponentPassOptions {
  readonly builtInComponents?: readonly string[];
  readonly enabled?: boolean;
}

export interface RoamComponent {
  readonly componentType: string;
  /** What stands behind the colon. */
  readonly componentValue: string | null;
  /** Whether the type is written as a link. */
  readonly hasTypeWrappers: boolean;
  readonly hasParameters: boolean;
}

export interface RoamComponentNode extends RoamLiteral<"roamComponent"> {
  componentName: string;
  componentType: string;
  componentValue: string | null;
}

declare module "mdast" {
  interface PhrasingContentMap {
    roamComponent: RoamComponentNode;
  }
  interface RootContentMap {
    roamComponent: RoamComponentNode;
  }
}

export function roamComponentPass({
  builtInComponents = BUILT_IN_COMPONENTS,
  enabled = true,
}: RoamComponentPassOptions = {}): MarkdownPass {
  // Lowered once here, as toComponentNode compares them with lowered types.
  const builtIn = builtInComponents.map((name) => name.toLowerCase());
  // Braces around nothing but blanks stay text. Otherwise the node's value keeps the source with
  // its braces, and the name is trimmed.
  const findComponents = enclosureFinder(COMPONENT, (match, inner = "") =>
    inner.trim() ? toComponentNode(match, inner.trim(), builtIn) : undefined,
  );
  return (tree) => {
    if (enabled) replaceInTexts(tree, findComponents);
  };
}

/** Reads what stands between the braces. */
export function parseRoamComponent(inner: string): RoamComponent {
  // Only the first colon divides: "[[query]]: {and: [[a]]}" has the type "query" and the value
  // "{and: [[a]]}". Without a colon the value is null, with nothing behind it "".
  const colon = inner.indexOf(":");
  const hasParameters = colon >= 0;
  const type = (hasParameters ? inner.slice(0, colon) : inner).trim();
  const hasTypeWrappers = /^\[\[.*\]\]$/s.test(type);
  return {
    componentType: hasTypeWrappers ? type.slice(2, -2).trim() : type,
    componentValue: hasParameters ? inner.slice(colon + 1).trim() : null,
    hasTypeWrappers,
    hasParameters,
  };
}

export function classifyRoamComponent(componentType: string): string {
  const type = componentType.toLowerCase();
  return KINDS.find(([, test]) => test.test(type))?.[0] ?? "custom";
}

function toComponentNode(
  value: string,
  componentName: string,
  builtIn: readonly string[],
): RoamComponentNode {
  const { componentType, componentValue, ...parsed } = parseRoamComponent(componentName);
  const kind = classifyRoamComponent(componentType);
  // Compares beginnings, so that "roam/" covers "roam/js" and "=" whatever follows it. An empty
  // name in a caller's list would match every type.
  const isBuiltIn = builtIn.some((name) => componentType.toLowerCase().startsWith(name));
  const platform = {
    syntaxType: "component",
    componentName,
    componentType: kind,
    executable: isBuiltIn || kind !== "custom",
    isBuiltIn,
    ...parsed,
    rawParameters: componentValue ?? "",
  };
  return {
    type: "roamComponent",
    value,
    componentName,
    componentType,
    componentValue,
    data: roamData(platform, "span", {
      className: ["roam-component", isBuiltIn ? "built-in" : "custom", `component-${kind}`],
      "data-component": componentType,
    }),
  };
}
