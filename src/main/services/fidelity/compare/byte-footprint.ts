/*
 * Adds up the bytes of an import's blocks, their metadata and decoded binaries, and sets them
 * against the size of the source. Both the measuring of one file and the summing of several end in
 * completeFootprint, which alone derives the total and the ratios.
 */
import type { ByteFootprint } from "../../../../../shared/fidelity/fidelity-aggregate.ts";
import type { SourceInventory } from "../inventory/source-inventory.ts";
import type { BlockTreeNode } from "../vault/block-tree.ts";

/**
 * The derived fields are left out, so that no caller can hand in ones that don't fit the sums.
 */
type Measured = Omit<ByteFootprint, "normalizedSize" | "changePct" | "metadataToContentRatio">;

/** How much larger or smaller the blocks are than what they were made from. */
export function computeByteFootprint(
  { fileSize, resources }: SourceInventory,
  nodes: readonly BlockTreeNode[],
): ByteFootprint {
  const bytesByField = new Map<string, number>();
  let blockContentBytes = 0;
  for (const { block, metadata } of nodes) {
    // Counts UTF-8 bytes, not characters: "é" is 2.
    blockContentBytes += Buffer.byteLength(block.content);
    for (const [field, value] of Object.entries(metadata)) {
      // Measured as JSON, so the text "ab" takes 4 bytes with its quotes. The name of the field
      // isn't counted.
      const bytes = Buffer.byteLength(JSON.stringify(value));
      bytesByField.set(field, (bytesByField.get(field) ?? 0) + bytes);
    }
  }
  return completeFootprint({
    sourceSize: fileSize,
    blockContentBytes,
    decodedBinaryBytes: resources.estimatedBinaryBytes,
    blockMetadataBytes: sum([...bytesByField.values()]),
    metadataByField: Object.fromEntries(bytesByField),
  });
}

/**
 * The percentage is derived anew from the sums, not averaged. A file grown from 100 to 200 bytes
 * and one still at 900 give 10%, not 50%.
 */
export function aggregateFootprints(footprints: readonly ByteFootprint[]): ByteFootprint {
  const bytesByField = new Map<string, number>();
  for (const { metadataByField } of footprints) {
    for (const [field, bytes] of Object.entries(metadataByField)) {
      bytesByField.set(field, (bytesByField.get(field) ?? 0) + bytes);
    }
  }
  return completeFootprint({
    sourceSize: sum(footprints.map(({ sourceSize }) => sourceSize)),
    blockContentBytes: sum(footprints.map(({ blockContentBytes }) => blockContentBytes)),
    blockMetadataBytes: sum(footprints.map(({ blockMetadataBytes }) => blockMetadataBytes)),
    decodedBinaryBytes: sum(footprints.map(({ decodedBinaryBytes }) => decodedBinaryBytes)),
    metadataByField: Object.fromEntries(bytesByField),
  });
}

function completeFootprint(measured: Measured): ByteFootprint {
  const { sourceSize, blockContentBytes, blockMetadataBytes, decodedBinaryBytes, metadataByField } = measured;
  const normalizedSize = blockContentBytes + blockMetadataBytes + decodedBinaryBytes;
  // A source of 200 bytes with 100 of content, 50 of metadata and 100 of binaries comes to 250: a
  // change of 25% and a ratio of 0.5. An empty divisor gives 0 instead of Infinity or NaN.
  return {
    sourceSize,
    normalizedSize,
    blockContentBytes,
    blockMetadataBytes,
    decodedBinaryBytes,
    changePct: sourceSize === 0 ? 0 : ((normalizedSize - sourceSize) / sourceSize) * 100,
    metadataToContentRatio: blockContentBytes === 0 ? 0 : blockMetadataBytes / blockContentBytes,
    metadataByField,
  };
}

const sum = (numbers: readonly number[]): number => numbers.reduce((total, number) => total + number, 0);
