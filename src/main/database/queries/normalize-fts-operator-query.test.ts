/*
 * Pins down how typed queries become FTS5 expressions and which tags report what was changed or
 * given up. A table of cases covers the readable, the sanitized and the unsupported queries, and a
 * last test covers the limit on clauses.
 */
import { expect, it } from "vitest";
import { normalizeFtsOperatorQuery } from "./normalize-fts-operator-query.ts";

// A row holds the typed query, the expected expression and then its tags, if there are any. Rows
// without tags must give an empty list.
it.each([
  // Words, phrases and what stands between them
  ["cats dogs", '"cats" "dogs"'],
  ["cats and dogs", '"cats" AND "dogs"'],
  ['cats OR "old ""blue"" sofa" not kitten', '"cats" OR "old ""blue"" sofa" NOT "kitten"'],
  ["cats AND kitten*", '"cats" AND "kitten"*'],
  ["cats AND", '"cats"'],
  ['"cats (near (2^3) dogs)" kitten', '"cats (near (2^3) dogs)" "kitten"'],
  ["ann@example.com O’Neill semi-detached", '"ann@example.com" "O’Neill" "semi-detached"'],
  ["C++ or 100% of €1,234, AT&T", '"C++" OR "100%" "of" "€1,234" "AT&T"', "query-normalized:token-sanitized"],
  ["α+β 🥖 👩‍👧 24/7 +49 a+b=c", '"α+β" "🥖" "👩‍👧" "24/7" "+49" "a+b=c"'],
  // What is left out
  ["  ", '""', "empty-query"],
  ["“cats” + – dogs", '"cats" "dogs"', "query-normalized:token-sanitized"],
  ["cats!", '"cats"', "query-normalized:token-sanitized"],
  ["cats. dogs", '"cats" "dogs"', "query-normalized:token-sanitized"],
  // What can only be searched as it stands
  ["near (a b)", '"near (a b)"', "operators-unsupported:NEAR"],
  ["^cats", '"^cats"', "operators-unsupported:column-prefix"],
  ["linear(cats)", '"linear(cats)"', "operators-unsupported:grouping"],
  ["ca*", '"ca*"', "operators-unsupported:short-prefix"],
  ["NOT cats", '"NOT cats"', "operators-unsupported:leading-not"],
  ["cats AND OR dogs", '"cats AND OR dogs"', "operators-unsupported:adjacent-operators"],
  ["cats NOT kitten*", '"cats NOT kitten*"', "operators-unsupported:negated-prefix"],
  ["cats NOT dogs kitten*", '"cats NOT dogs kitten*"', "operators-unsupported:negated-prefix"],
  ['the "old sofa', '"the ""old sofa"', "query-normalized:phrase-fallback"],
  ["?!", '"?!"', "query-normalized:token-sanitized"],
  ["! ca*", '"! ca*"', "operators-unsupported:short-prefix", "query-normalized:token-sanitized"],
])("reads %s as %s", (query, expression, ...normalizations) => {
  // The order of tags counts: "! ca*" gives short-prefix first, because token-sanitized is added
  // after the loop over the tokens.
  expect(normalizeFtsOperatorQuery(query)).toEqual({ expression, normalizations });
});

it("keeps the first words of an endless query", () => {
  const words = Array.from({ length: 500 }, (_, index) => `word${index}`);
  const { expression, normalizations } = normalizeFtsOperatorQuery(words.join(" AND "));
  expect(normalizations).toEqual(["query-truncated:clause-limit"]);
  // The end of the pattern demands a quoted word. The AND read just before the limit was reached
  // has no clause behind it and must not be left dangling.
  expect(expression).toMatch(/^"word0" AND "word1" .* "word\d+"$/);
});
