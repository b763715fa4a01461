import { expect, it } from "vitest";
import { readAddresses } from "./decode-headers.ts";

it.each([
  [`"O'Brien, Pat" <pat.o'brien@x.org>, r&d@x.org`, ["O'Brien, Pat <pat.o'brien@x.org>", "<r&d@x.org>"]],
  [
    "=?utf-8?Q?M=C3=BCller=2C_J=C3=B6rg?= <j@x.org>, ann@m\xc3\xbcller.de",
    ["Müller, Jörg <j@x.org>", "<ann@müller.de>"],
  ],
  ['Friends: "ann@x.org" <ann@x.org>, bob@x.org (Bob);', ["<ann@x.org>", "Bob <bob@x.org>"]],
  ['"Ann Lee (ann@x.org)" <ann@x.org>', ["Ann Lee <ann@x.org>"]],
  ["undisclosed-recipients:;", []],
  ["Undisclosed-Recipient:@example.org;", []],
  ["Recipient list not shown: ;@example.org", []],
  ["ann@x.org bob@x.org", ["<bob@x.org>", "<ann@x.org>"]],
  ["=?utf-8?Q?Ann_=3Cann=40x.org=3E?=", ["<Ann <ann@x.org>>"]],
  ["Ann (at home <ann@x.org>, bob@x.org", ["<Ann (at home <ann@x.org>, bob@x.org>"]],
])("finds everybody in %s", (value, people) => {
  const found = readAddresses(value).map(({ name, address }) => `${name} <${address}>`.trimStart());
  expect(found).toEqual(people);
});
