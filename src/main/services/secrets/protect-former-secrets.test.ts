import { expect, it, vi } from "vitest";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { tempInfrastructure } from "../../database/testing/temp-infrastructure.ts";
import { protectFormerSecrets } from "./protect-former-secrets.ts";
import { bindSecretServices } from "./testing/bind-secret-services.ts";
import { FakeSecureStorage } from "./testing/fake-secure-storage.ts";

it.each([
  ["goes with the last secret that needs it", ["plain", "safe"], ["safe", "safe"], true],
  ["stays while one of them can't be read", ["broken", "plain"], ["broken", "safe"], false],
  ["stays where none is found: their file may be away for this start", [], [], false],
  ["stays where they may have been entered anew meanwhile", ["safe"], ["safe"], false],
])("the key beside the secrets %s", (_, stored, protectedOnes, isDeleted) => {
  const container = bindSecretServices(tempInfrastructure(), new FakeSecureStorage());
  const repository = container.resolve(ServiceTokens.SecretRepository);
  for (const [index, data] of stored.entries()) repository.save(`api-token:${index}`, Buffer.from(data));
  const protect = (data: Uint8Array) => {
    if (String(data) === "broken") throw new Error("Failed to decrypt data");
    return String(data) === "plain" ? Buffer.from("safe") : undefined;
  };
  const deletePlainTextKey = vi.fn();
  protectFormerSecrets({ canProtectFormer: () => true, protect, deletePlainTextKey }, () => repository);
  expect(repository.listScopes().map((scope) => String(repository.fetch(scope)))).toEqual(protectedOnes);
  expect(deletePlainTextKey).toHaveBeenCalledTimes(isDeleted ? 1 : 0);
});
