import { expect, it } from "vitest";
import { userContext } from "../../database/testing/test-contexts.ts";
import { checkActionVaultAccess } from "./check-action-vault-access.ts";

const OWN = "vault-1a";
const OTHER = "vault-2b";

it.each([
  [["*"], OTHER, true],
  [[], undefined, true],
  [[], OWN, true],
  [[], OTHER, false],
  [[OWN], undefined, true],
  [[OWN, OTHER], OTHER, false],
  [[OTHER], undefined, false],
])("with the allowed vaults %j, lets an action into %s: %s", (allowedVaults, vaultId, allowed) => {
  const ctx = userContext(OWN);
  ctx.updatePath("capabilities", "data", "allowedVaults", allowedVaults);
  expect(checkActionVaultAccess(vaultId, { ctx }).allowed).toBe(allowed);
});

it("lets no action into a vault where none is active", () => {
  expect(checkActionVaultAccess(OWN, { ctx: userContext() })).toEqual({
    allowed: false,
    reason: "no-active-vault",
  });
});
