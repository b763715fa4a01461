/*
 * Checks how records are joined to entities or kept apart, mostly by resolving two inputs against
 * one vault from graphVault and comparing the ids that come back. The resolver only returns
 * aliases, so the test about shared addresses stores them itself before it resolves the next
 * record. The remaining tests go below the resolver, to the choice of a label, the form of an
 * address and the salted hash.
 */
import { expect, it } from "vitest";
import { graphVault } from "../testing/graph-vault.ts";
import { upsertCanonicalEntity } from "../writers/upsert-canonical-entity.ts";
import { IdentityResolver } from "./identity-resolver.ts";
import { normalizeEmail } from "./normalize-email.ts";
import type { ResolverInput } from "./resolver-records.ts";
import { computeRuleInputsHash } from "./rule-inputs-hash.ts";

/**
 * Has no address, number, handle or source id, so no rule matches it as it stands. What a case
 * adds decides which rule applies, while the label stays the same unless a case replaces it.
 */
const ANNA: ResolverInput = {
  kind: "Contact",
  label: "Anna Lee",
  sourceSystem: "contacts",
  datastoreGuid: "datastore-1",
  observedAt: 5,
};

it.each<[string, Partial<ResolverInput>, Partial<ResolverInput>, boolean]>([
  ["an address in two ways", { email: "Anna+shop@X.org " }, { email: "Anna Lee <anna@x.org>" }, true],
  ["a number in two ways", { phone: "+49 (0)171 234-5678" }, { handle: "+491712345678" }, true],
  ["a file name in two ways to write an accent", { sourceId: "e\u0301.md" }, { sourceId: "\u00e9.md" }, true],
  ["a handle in two systems", { handle: "anna" }, { handle: "anna", sourceSystem: "chats" }, false],
  ["an id in two datastores", { sourceId: "7" }, { sourceId: "7", datastoreGuid: "datastore-2" }, false],
  ["a number without its country", { phone: "0171 2345678" }, { handle: "+491712345678" }, false],
  ["an id that looks like another system's handle", { sourceId: "anna" }, { handle: "anna" }, false],
  ["nothing but a name", { sourceId: "1" }, { sourceId: "2" }, false],
  ["two kinds", { email: "anna@x.org" }, { email: "anna@x.org", kind: "Account" }, false],
])("tells whether %s means the same entity", (_, one, other, isSame) => {
  const { resolver } = graphVault();
  const first = resolver.resolve({ ...ANNA, ...one });
  expect(resolver.resolve({ ...ANNA, ...other }).canonicalEntityId === first.canonicalEntityId).toBe(isSame);
});

it("finds an entity again, and adds nothing", () => {
  const { resolver, vault } = graphVault();
  const first = resolver.resolve({ ...ANNA, handle: "anna" });
  const second = resolver.resolve({ ...ANNA, handle: "anna" });
  expect([first.created, second.created]).toEqual([true, false]);
  // No entity loses: the second record joined an entity that was there, and none was given up for
  // it.
  expect(second.mergeEvents).toMatchObject([{ winnerEntityId: first.canonicalEntityId, loserEntityIds: [] }]);
  expect(vault.all("SELECT 1 FROM canonical_entity")).toHaveLength(1);
});

it("keeps records apart that share an address, also when they share the name", () => {
  const { resolver, vault } = graphVault();
  // Plays the caller's part. Without the stored source_id alias of card-1, the search for other
  // source ids would find nothing, and card-2 would join the first entity by its address.
  const see = (email: string, sourceId: string) => {
    const result = resolver.resolve({ ...ANNA, email, sourceId });
    for (const { entityId, aliasText, aliasKind } of result.aliases) {
      vault.run(
        "INSERT INTO entity_alias VALUES (hex(randomblob(8)), ?, ?, ?, 'contacts', 1)",
        entityId,
        aliasText,
        aliasKind,
      );
    }
    return result;
  };
  const first = see("office@x.org", "card-1");
  const colleague = see("office@x.org", "card-2");
  // The label is the same on all cards, so this pair shows that an equal name doesn't override
  // different source ids.
  see("family@x.org", "card-3");
  const namesake = see("family@x.org", "card-4");
  const ids = [first, colleague, namesake].map(({ canonicalEntityId }) => canonicalEntityId);
  expect(new Set(ids).size).toBe(3);
  expect(colleague.suggestions).toMatchObject([
    { reason: "distinct-datastore-id", candidateEntityIds: [first.canonicalEntityId] },
  ]);
  // A record kept apart gets the alias of the rule that matched, but none for its source id.
  expect(colleague.aliases).toMatchObject([{ aliasKind: "email", aliasText: "office@x.org" }]);

  // The address conflicts with card-1 again, but the hash of the record leads back to the entity
  // made for card-2.
  expect(see("office@x.org", "card-2").canonicalEntityId).toBe(colleague.canonicalEntityId);
  // Three calls propose a merge: card-2, card-4 and card-2 again. The repeated proposal must not
  // add a row.
  expect(vault.all("SELECT 1 FROM canonicalization_suggestion")).toHaveLength(2);
});

// The longer label wins, and of two equally long ones the one that sorts first. Each pair comes in
// both orders, so the result can't depend on which was seen first.
it.each([
  [["Ann", "Anna Lee"], "Anna Lee"],
  [["Anna Lee", "Ann"], "Anna Lee"],
  [["Zoe", "Ann"], "Ann"],
  [["Ann", "Zoe"], "Ann"],
])("of the labels %j it keeps %s", (labels, expected) => {
  const { vault } = graphVault();
  for (const canonicalLabel of labels) {
    // The ids differ but kind and key are the same, so both upserts must end in one row.
    const entity = { id: canonicalLabel, entityKind: "Contact", canonicalKey: "key", canonicalLabel };
    upsertCanonicalEntity(vault, { ...entity, firstSeenAt: 1, lastSeenAt: 1 });
  }
  expect(vault.all("SELECT canonical_label AS label FROM canonical_entity")).toEqual([{ label: expected }]);
});

it("takes blank labels for those of different entities", () => {
  const { resolver } = graphVault();
  // No rule matches, so the label is all that could join the two.
  const blank = { ...ANNA, label: " " };
  expect([resolver.resolve(blank).created, resolver.resolve(blank).created]).toEqual([true, true]);
});

it.each<[string, string | undefined]>([
  [" Anna+News@X.org", "anna@x.org"],
  ["a@b@X.org", "a@b@x.org"],
  ...["", "@x.org", "+news@x.org", "anna@", "anna"].map((text): [string, undefined] => [text, undefined]),
])("normalizes the address %j to %s", (text, expected) => {
  expect(normalizeEmail(text)).toBe(expected);
});

it("hashes what a rule went by with the salt of the vault alone", () => {
  const salt = new Uint8Array(32);
  const hash = computeRuleInputsHash(salt, "handle", { a: "1", b: "2" });
  expect(hash).toMatch(/^[0-9a-f]{64}$/);
  // Neither the order of the inputs nor one that is undefined changes the hash.
  expect(computeRuleInputsHash(salt, "handle", { b: "2", c: undefined, a: "1" })).toBe(hash);
  // fill changes the same array in place, so the hash to compare with has to be computed before
  // this.
  expect(computeRuleInputsHash(salt.fill(1), "handle", { a: "1", b: "2" })).not.toBe(hash);

  const { vault } = graphVault();
  const resolver = new IdentityResolver({
    getDb: () => vault,
    suggestionStore: { insert: () => true },
    vaultSalt: new Uint8Array(5),
  });
  // Passes in spite of the short salt: a new entity has no merge event, so nothing is hashed. The
  // second call finds the entity, describes a merge and fails.
  resolver.resolve({ ...ANNA, handle: "anna" });
  expect(() => resolver.resolve({ ...ANNA, handle: "anna" })).toThrow("vault_salt must be 32 bytes; got 5.");
});
