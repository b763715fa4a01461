import type { Html, ListItem, Parent, RootContent } from "mdast";
import { toCalloutNode } from "./callout-node.ts";

/** As many pieces of HTML in a row are a page that was pasted, not decoration of the text. */
const MERGED_HTML_PIECES = 5;

/** A list item that took the place of its list, with what its list knew. */
export interface FlatListItem extends ListItem {
  listOrdered?: boolean;
  listStart?: number;
  /** From 0. */
  listIndex?: number;
  /** Whether a blank line lies before it. */
  listSpreadBefore?: boolean;
  /** In how many other items it lies. */
  listDepth?: number;
}

type TreeNode = Parent | RootContent;

/** Turns quotes that open with a callout's header into callouts. */
export function recogniseCallouts(node: TreeNode, toCallout = toCalloutNode): void {
  replaceChildren(node, (children) =>
    children.map((child) => (child.type === "blockquote" ? (toCallout(child) ?? child) : child)),
  );
}

/** Turns long runs of HTML into code. */
export function mergeHtmlRuns(node: TreeNode): void {
  replaceChildren(node, (children) => {
    const merged: RootContent[] = [];
    let run: Html[] = [];
    const endRun = () => {
      merged.push(...(run.length < MERGED_HTML_PIECES ? run : [toCode(run)]));
      run = [];
    };
    for (const child of children) {
      if (child.type === "html") {
        run.push(child);
      } else {
        endRun();
        merged.push(child);
      }
    }
    endRun();
    return merged;
  });
}

/** Puts the items of each list in its place. */
export function flattenListItems(node: TreeNode, depth = 0): void {
  if (!("children" in node)) return;
  node.children = (node.children as RootContent[]).flatMap((child): RootContent[] => {
    if (child.type !== "list") {
      flattenListItems(child, depth);
      return [child];
    }
    return child.children.map((item, index): FlatListItem => {
      flattenListItems(item, depth + 1);
      return {
        ...item,
        listOrdered: child.ordered ?? false,
        listStart: child.start ?? 1,
        listIndex: index,
        listSpreadBefore: isGapBetween(child.children[index - 1], item),
        listDepth: depth,
      };
    });
  }) as typeof node.children;
}

/** Whether blank lines separate two neighbours. */
export function isGapBetween(previous: RootContent | undefined, next: RootContent): boolean {
  const endLine = previous?.position?.end.line ?? Number.POSITIVE_INFINITY;
  return (next.position?.start.line ?? 0) > endLine + 1;
}

function replaceChildren(node: TreeNode, replace: (children: RootContent[]) => RootContent[]): void {
  if (!("children" in node)) return;
  const children = replace(node.children as RootContent[]);
  for (const child of children) replaceChildren(child, replace);
  node.children = children as typeof node.children;
}

function toCode(run: readonly Html[]): RootContent {
  const first = run[0]?.position;
  const last = run.at(-1)?.position;
  return {
    type: "code",
    lang: "html",
    value: run.map(({ value }) => value).join("\n\n"),
    position: first && last && { start: first.start, end: last.end },
  };
}
