/*
 * Follows citations from the building of a map, through the search for faulty ones and the verdict
 * on a text, to what is stored and linked. The tests share one map of two sources, S1 for block 12
 * and S2 for block 13, so the expected handles and block ids depend on it.
 */
import { expect, it } from "vitest";
import { buildCitationMap } from "./citation-map.ts";
import { projectCitationSidecarPublic } from "./citation-sidecar.ts";
import { findMalformedCitations } from "./find-malformed-citations.ts";
import { linkifyCitationHandles } from "./linkify-citation-handles.ts";
import { validateCitations } from "./validate-citations.ts";

/**
 * One id is a number and the other a string, yet both come out as strings. The excerptHash is
 * there so that a later test can see it dropped.
 */
const SOURCES = buildCitationMap([
  { blockId: 12, excerptHash: "secret", title: "Plan" },
  { blockId: "13", rank: 5 },
]);

it("gives sources handles, and refuses those that nobody could cite", () => {
  expect(SOURCES).toMatchObject({
    S1: { sourceHandle: "S1", blockId: "12", uri: "kestrune://block/12", rank: 0 },
    S2: { blockId: "13", rank: 5 },
  });
  const source = { blockId: 1, sourceHandle: "S1" };
  expect(() => buildCitationMap([source, source])).toThrow("Duplicate citation handle: S1");
  expect(() => buildCitationMap([{ blockId: 1, sourceHandle: "S 1" }])).toThrow(
    "Invalid citation handle: S 1",
  );
  expect(() => buildCitationMap([{ blockId: 1, rank: -1 }])).toThrow();
});

// "[12]" is reported because 12 is the id of a source's block, while "[14]" passes as ordinary
// text. In "[a [12]" the first bracket takes everything up to the closing one, so the content is
// "a [12", which is no number.
it.each([
  ["See [S 1] and [block 12] and [12] and [note] and [14]", ["[S 1]", "[block 12]", "[12]"]],
  ["[S-1], [Source 2], [Block-7], [block7] and [s 1]", ["[S-1]", "[Source 2]", "[Block-7]", "[block7]"]],
  ["[the plan](kestrune://block/12) or [it](kestrune://block/14)", ["[the plan](kestrune://block/12)"]],
  ["[S1](kestrune://block/12), [ S2 ] and [B7]", []],
  ["[a [12] and [] and [12\n] and [it](kestrune://block/12 and [S 1", []],
  ["As said (S1), (src_2) and (S1) again (see S1)", ["(S1)", "(src_2)"]],
])("finds what can't be followed in: %s", (text, malformed) => {
  expect(findMalformedCitations(text, SOURCES)).toEqual(malformed);
});

// Brackets that are never closed aren't citations, so the text stays valid.
it("reads a text full of brackets without delay", () => {
  for (const part of ["[", "[it](kestrune://block/"]) {
    expect(validateCitations(part.repeat(100_000), SOURCES).valid).toBe(true);
  }
});

// Only the named fields are compared. With requireCitations alone a text can be invalid while
// uncitedSources stays empty, as that list is filled only by requireAllSourcesCited.
it.each([
  ["Yes [S1]. Sure [S2], [S1].", {}, { valid: true, citedHandles: ["S1", "S2"], duplicateCitations: ["S1"] }],
  ["Yes [S3] [S3]", {}, { valid: false, unknownHandles: ["S3"] }],
  ["Yes [S1, S2]", {}, { valid: false, citedHandles: [], malformedCitations: ["[S1, S2]"] }],
  ["Yes [S2]", { requireAllSourcesCited: true }, { valid: false, uncitedSources: ["S1"] }],
  ["Yes", {}, { valid: true, uncitedSources: [] }],
  ["Yes", { requireCitations: true }, { valid: false, uncitedSources: [] }],
])("judges: %s %j", (text, requirements, validation) => {
  expect(validateCitations(text, SOURCES, requirements)).toMatchObject(validation);
});

it("misses no citations where there is nothing to cite", () => {
  expect(validateCitations("Yes", {}, { requireCitations: true }).valid).toBe(true);
});

it("keeps with an answer only what the window may see", () => {
  const validation = validateCitations("Yes [S1]", SOURCES);
  const sidecar = projectCitationSidecarPublic({
    citationMap: SOURCES,
    validation,
    unvalidatedMentionCount: 2,
  });
  expect(sidecar).toMatchObject({ validation, unvalidatedMentionCount: 2 });
  expect(sidecar.citationMap.S1).toEqual({
    sourceHandle: "S1",
    blockId: "12",
    uri: "kestrune://block/12",
    title: "Plan",
    rank: 0,
  });
  expect(projectCitationSidecarPublic({ validation }).citationMap).toEqual({});
  expect(() => projectCitationSidecarPublic({ validation, unvalidatedMentionCount: -1 })).toThrow();
});

// S9 has no source and S2 is followed by "(", so both stay as they are.
it("links handles to their blocks", () => {
  const text = "Yes [S1], [S9] and [S2](kestrune://block/13).";
  const linked = "Yes [S1](kestrune://block/12), [S9] and [S2](kestrune://block/13).";
  expect(linkifyCitationHandles(text, SOURCES)).toBe(linked);
});
