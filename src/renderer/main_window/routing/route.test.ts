import { expect, it } from "vitest";
import { hrefTo, parseRoute } from "./route.ts";

it.each([
  ["", "/", [], {}],
  ["#/", "/", [], {}],
  ["#/sources/a%2Fb/?view=table&q=a%20b", "/sources/a%2Fb", ["sources", "a/b"], { view: "table", q: "a b" }],
  ["#/100%/x", "/100%25/x", ["100%", "x"], {}],
])("reads %s", (fragment, path, parts, params) => {
  expect(parseRoute(fragment)).toEqual({ path, parts, params });
});

it("writes what it reads, without empty parameters", () => {
  const href = hrefTo("/search", { q: "a & b?", in: undefined, sort: "" });
  expect(href).toBe("#/search?q=a+%26+b%3F");
  expect(parseRoute(href).params).toEqual({ q: "a & b?" });
});
