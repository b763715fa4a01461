import type { Root } from "mdast";

/** Rewrites a markdown tree in place, to recognise what is special to a data source. */
export type MarkdownPass = (tree: Root) => void;
