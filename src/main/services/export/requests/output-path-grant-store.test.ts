import { expect, it } from "vitest";
import { OutputPathGrantStore } from "./output-path-grant-store.ts";

const NOTES = { path: "/exports", vaultId: "vault-1" };

function openStore() {
  let now = 1_000;
  const store = new OutputPathGrantStore({ ttlMs: 100, now: () => now });
  const check = (id: string | undefined, changes: Partial<typeof NOTES> = {}) => {
    const answer = store.verify({ id, ...NOTES, ...changes });
    return answer.ok ? "ok" : answer.reason;
  };
  return { store, check, pass: (ms: number) => (now += ms) };
}

it("lets a folder be used once, and only as it was chosen", () => {
  const { store, check } = openStore();
  const { id } = store.mint(NOTES);
  expect(check(undefined)).toBe("grant-required");
  expect(check("made up")).toBe("grant-not-found");
  expect(check(id, { path: "/exports/" })).toBe("grant-path-mismatch");
  expect(check(id, { vaultId: "vault-2" })).toBe("grant-vault-mismatch");
  expect(check(id)).toBe("ok");
  expect(check(id, { path: "/elsewhere" })).toBe("grant-already-used");
  store.clear();
  expect(check(id)).toBe("grant-not-found");
});

it("lets a choice expire, and forgets it in the end", () => {
  const { store, check, pass } = openStore();
  const { id } = store.mint(NOTES);
  pass(100);
  expect([check(id), check(id)]).toEqual(["grant-expired", "grant-already-used"]);
  store.mint(NOTES);
  pass(99);
  store.prune();
  expect([store.size(), store.consumedSize()]).toEqual([1, 1]);
  pass(1);
  store.prune();
  expect([store.size(), store.consumedSize()]).toEqual([0, 0]);
});

it("forgets the choices made in one vault alone", () => {
  const { store, check } = openStore();
  const one = store.mint(NOTES);
  const other = store.mint({ ...NOTES, vaultId: "vault-2" });
  store.clearForVault("vault-1");
  expect(check(one.id)).toBe("grant-not-found");
  expect(check(other.id, { vaultId: "vault-2" })).toBe("ok");
});
