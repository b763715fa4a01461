/*
 * Checks projectBlockMetadata row by row, for missing metadata, a dropped import record and
 * shortened lists of parts.
 */
import { expect, it } from "vitest";
import { projectBlockMetadata } from "./project-block-metadata.ts";

const files = Array.from({ length: 30 }, (_, index) => ({ index }));

// With 30 parts and a limit of 10 the total is added; five parts just fill the default limit, so
// no total appears.
it.each([
  ["nothing", undefined, {}, {}],
  ["no imported record", { original: { raw: 1 }, title: "Plan" }, {}, { title: "Plan" }],
  [
    "the first parts and their number",
    { component_entities: files },
    { componentEntitiesLimit: 10 },
    { component_entities: files.slice(0, 10), component_entities_total: 30 },
  ],
  [
    "all parts where they are few",
    { component_entities: files.slice(0, 5) },
    {},
    { component_entities: files.slice(0, 5) },
  ],
  ["no parts where none are wanted", { component_entities: files }, { componentEntitiesLimit: 0 }, {}],
])("keeps %s", (_, metadata, options, projected) => {
  expect(projectBlockMetadata(metadata, options)).toEqual(projected);
});
