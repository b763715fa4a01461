import type { ReactNode } from "react";
import type { ContentNode } from "../content-tree.ts";
import { AddressLink } from "./address-link.tsx";
import { BlockReference } from "./block-reference.tsx";
import { readInternalAddress } from "./internal-address.ts";

interface TransclusionProps {
  readonly address: string;
  readonly source: string;
  readonly isEmbedded: boolean;
  readonly draw: (nodes: readonly ContentNode[]) => ReactNode;
}

/** Something else that a text shows in its place: another block, or what stands on the web. */
export function Transclusion({ address, source, ...block }: TransclusionProps) {
  const target = readInternalAddress(address);
  if (target) return <BlockReference target={target} source={source} {...block} />;
  return <AddressLink url={address}>{address || source}</AddressLink>;
}
