/*
 * Checks that a repeated key keeps its last value, that values arrive decoded, and that an address
 * without parameters gives null.
 */
import { expect, it } from "vitest";
import { parseProviderUrlParams } from "./parse-provider-url-params.ts";

it.each([
  ["https://a.example/?a=1&b=two+words&a=%33&c", { a: "3", b: "two words", c: "" }],
  ["data:?a=1#f", { a: "1#f" }],
  ["https://a.example/?", null],
  ["https://a.example/", null],
  [undefined, null],
])("reads the parameters of %s", (url, parameters) => {
  expect(parseProviderUrlParams(url)).toEqual(parameters);
});
