import type { Data } from "mdast";

/** The data of a node that tells which HTML element shows it. */
export interface RenderedNodeData extends Data {
  hName: string;
  hProperties: { className: string[]; [name: string]: string | boolean | string[] | undefined };
}
