import { expect, it } from "vitest";
import { escapeVaultTexts, unescapeVaultTexts } from "./escape-vault-texts.ts";

it("gives people back the signs that models read as entities", () => {
  const found = { results: [{ title: "a < b && c", excerpt: "> &gt; [B1]", "<key>": 1 }] };
  expect(escapeVaultTexts(found).results[0]!.title).toBe("a &lt; b && c");
  expect(unescapeVaultTexts(escapeVaultTexts(found))).toEqual(found);
});
