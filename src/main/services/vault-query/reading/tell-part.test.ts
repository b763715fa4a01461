import { expect, it } from "vitest";
import { NOTHING_READS_ON, readOnBy, tellPart } from "./tell-part.ts";

it("never lets a part pass for the whole, and names only tools that the reader has", () => {
  const readsOn = readOnBy((id) => id === "vault.getDocument", "vault.getDocument", "rootId 152");
  const rest = "[Only a part stands here. To read the rest: vault.getDocument, rootId 152.]";
  expect(tellPart("Rye 😀", { most: 6, readsOn })).toBe("Rye 😀");
  // Half a character would be no text.
  expect(tellPart("Rye 😀", { most: 5, readsOn })).toBe(`Rye \n\n${rest}`);
  expect(tellPart("Rye", { goesOn: true, readsOn })).toBe(`Rye\n\n${rest}`);
  expect(tellPart(["Rye", "Oats"], { most: 2, readsOn })).toEqual(["Rye", "Oats"]);
  expect(tellPart(["Rye", "Oats"], { most: 1, readsOn })).toEqual(["Rye", rest]);
  const withoutTool = readOnBy(() => false, "vault.getDocument", "rootId 152");
  expect(withoutTool).toBe(NOTHING_READS_ON);
  expect(tellPart("Rye", { most: 1, readsOn: withoutTool })).toBe("R\n\n[Only a part stands here.]");
});
