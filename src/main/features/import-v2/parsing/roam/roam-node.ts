import type { Literal, Parent, PhrasingContent } from "mdast";
import type { RenderedNodeData } from "../markdown/rendered-node-data.ts";

export interface RoamNodeData extends RenderedNodeData {
  datasource: "roam";
  platform: Readonly<Record<string, unknown>>;
}

/** A piece of Roam's syntax whose text goes on being read as text. */
export interface RoamParent<Type extends string> extends Parent {
  type: Type;
  children: PhrasingContent[];
  data: RoamNodeData;
}

/** A piece of Roam's syntax that stays as it was written. */
export interface RoamLiteral<Type extends string> extends Literal {
  type: Type;
  data: RoamNodeData;
}

export function roamData(
  platform: RoamNodeData["platform"],
  hName: string,
  { className, ...properties }: RoamNodeData["hProperties"],
): RoamNodeData {
  return {
    datasource: "roam",
    platform: { type: "roam", ...platform, parsedAt: Date.now() },
    hName,
    hProperties: { className, "data-datasource": "roam", ...properties },
  };
}

export const textNode = (value: string): PhrasingContent => ({ type: "text", value });
