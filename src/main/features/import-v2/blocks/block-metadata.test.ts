import { expect, it } from "vitest";
import { preserveReservedMetadataKey } from "./block-metadata.ts";

it.each([
  ['{"relatedDatastore":1,"x":1}', '{"y":2}', '{"y":2,"relatedDatastore":1}'],
  ['{"relatedDatastore":1}', '{"relatedDatastore":2,"y":2}', '{"relatedDatastore":1,"y":2}'],
  ['{"relatedDatastore":1}', undefined, '{"relatedDatastore":1}'],
  ['{"relatedDatastore":1}', "[1]", "[1]"],
  ['{"relatedDatastore":1}', "{broken", "{broken"],
  ['{"relatedDatastore":', '{ "y": 2 }', '{ "y": 2 }'],
  ['{"about":"relatedDatastore"}', '{ "y": 2 }', '{ "y": 2 }'],
  [undefined, undefined, "{}"],
])("%s replaced by %s is stored as %s", (oldMetadata, newMetadata, stored) => {
  expect(preserveReservedMetadataKey(oldMetadata, newMetadata)).toBe(stored);
});
