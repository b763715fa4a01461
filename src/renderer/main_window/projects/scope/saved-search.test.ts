/*
 * Checks which target and query toSavedSearch makes from typed text.
 */
import { expect, it } from "vitest";
import { toSavedSearch } from "./saved-search.ts";

// The blank entry has nothing to look up and gives no rule at all.
it("names all words of a search, so that no two share a rule", () => {
  const searches = ["be question", " question ", "bread*", "bread", "eggs, milk", "to be NOT bees", " "];
  expect(searches.map((typed) => toSavedSearch(typed)?.targetId)).toEqual([
    "be question",
    "question",
    "bread*",
    "bread",
    "eggs, milk",
    "to be NOT bees",
    undefined,
  ]);
  // The target quotes the lower-case “not” and evens out spaces; the query keeps the inner ones as
  // typed.
  expect(toSavedSearch(" do not  disturb")).toMatchObject({
    targetId: 'do "not" disturb',
    metadata: { query: "do not  disturb" },
  });
});
