import type { Element, Nodes, Parents } from "hast";
import { fromHtml } from "hast-util-from-html";
import type { StructureType } from "../../../../../framework/structure-type.ts";
import { ATOMIC_BLOCK_ELEMENTS, hasContent, isSkipped, MAX_TRAVERSAL_DEPTH, tagOf } from "./html-elements.ts";
import { isBlockBoundary } from "./is-block-boundary.ts";

/** An element that begins a block. */
export interface HtmlBlockCandidate {
  readonly node: Element;
  readonly structureType: StructureType;
  /** In the order in which they were found. */
  readonly sequence: number;
  /** In which it was found. */
  readonly parent: HtmlBlockCandidate | undefined;
}

export function detectHtmlBlocks(html: string): HtmlBlockCandidate[] {
  const candidates: HtmlBlockCandidate[] = [];
  const walk = (node: Nodes, parentNode: Parents, parent: HtmlBlockCandidate | undefined, depth: number) => {
    if (depth > MAX_TRAVERSAL_DEPTH.detection || node.type !== "element") return;
    let container = parent;
    if (isBlockBoundary(node, parentNode)) {
      container = { node, structureType: "sequence", sequence: candidates.length, parent };
      candidates.push(container);
      if (ATOMIC_BLOCK_ELEMENTS.has(tagOf(node))) return;
    } else if (isSkipped(node)) return;
    wrapLooseText(node);
    for (const child of node.children) walk(child, node, container, depth + 1);
  };
  const root = fromHtml(html, { fragment: true });
  wrapLooseText(root);
  for (const child of root.children) walk(child, root, undefined, 0);
  return candidates;
}

/** Text between blocks is a paragraph of its own. In the block around it, it would be read before all of them. */
function wrapLooseText(parent: Parents): void {
  const isBlock = parent.children.map((child) => isBlockBoundary(child, parent));
  if (parent.type !== "root" && !isBlock.includes(true)) return;
  const children: Nodes[] = [];
  let loose: Nodes[] = [];
  const endParagraph = () => {
    children.push(...(loose.some((node) => hasContent(node)) ? [paragraphOf(loose)] : loose));
    loose = [];
  };
  for (const [index, child] of parent.children.entries()) {
    if (!isBlock[index]) {
      loose.push(child);
      continue;
    }
    endParagraph();
    children.push(child);
  }
  endParagraph();
  parent.children = children as Element[];
}

function paragraphOf(nodes: readonly Nodes[]): Element {
  const start = nodes.find(({ position }) => position)?.position?.start;
  const end = nodes.findLast(({ position }) => position)?.position?.end;
  const children = nodes as Element[];
  const position = start && end && { start, end };
  return { type: "element", tagName: "p", properties: {}, children, ...(position && { position }) };
}
