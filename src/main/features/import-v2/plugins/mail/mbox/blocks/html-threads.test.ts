import { expect, it, onTestFinished } from "vitest";
import { HtmlThreads } from "./html-threads.ts";

it("gives each mail its own text, however many are asked for at once", async () => {
  const threads = new HtmlThreads();
  onTestFinished(() => threads.close());
  const numbers = Array.from({ length: 21 }, (_, index) => `Mail ${index}`);
  const converted = await Promise.all(numbers.map((text) => threads.convert(`<p>${text}</p>`)));
  expect(converted.map(({ versions }) => versions?.markdown)).toEqual(numbers);
});
