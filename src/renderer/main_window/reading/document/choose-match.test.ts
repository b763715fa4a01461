import { expect, it } from "vitest";
import { chooseMatch } from "./choose-match.ts";

const FAR = " ".repeat(300);

it.each([
  ["3 euros 1197 euros 1200 euros", /1197|euros/g, 8],
  [`Code ${FAR} door door the code of the door ${FAR} door`, /code|door/gi, 320],
  ["Nothing", /code/g, undefined],
])("Of “%s”, the reader is led to the rarest word beside the others", (text, words, start) => {
  const found = Array.from(text.matchAll(words), ({ 0: word, index }) => ({ word, start: index }));
  expect(chooseMatch(found)?.start).toBe(start);
});
