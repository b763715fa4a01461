import { expect, it, onTestFinished } from "vitest";
import type { Shell } from "../../../shell/api/shell.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import { tempInfrastructure } from "../../database/testing/temp-infrastructure.ts";
import { userContext } from "../../database/testing/test-contexts.ts";
import { FakeRequestHub } from "../../interfaces/SubSystem/testing/fake-request-hub.ts";
import { ActionRegistry } from "../action-registry/action-registry.ts";
import { AgentSubSystem } from "./agent-subsystem.ts";

it("offers the actions of vaults until it ends", async () => {
  providePlatformShell({ requests: new FakeRequestHub() } as unknown as Shell);
  const registry = new ActionRegistry();
  DIContainer.getInstance().bind(ServiceTokens.ActionRegistry, registry, { type: "singleton" });
  onTestFinished(() => {
    providePlatformShell(undefined);
    DIContainer.getInstance().reset();
  });
  const agents = new AgentSubSystem(new CentralEventBus(), {
    dbInfra: tempInfrastructure(),
    contextService: { getActiveUserContext: async () => userContext() },
  });
  await agents.initialize();
  const ids = registry.discover().map(({ id }) => id);
  expect(ids.filter((id) => id.startsWith("vault."))).toEqual([
    ...[
      "vault.refineSearch",
      "vault.query.filter",
      "vault.query.count",
      "vault.get.byIds",
      "vault.get.byUri",
    ],
    ...["vault.getDocument", "vault.search.lexical", "vault.aggregate.temporal", "vault.aggregate.dimension"],
    ...["vault.cite", "vault.reparseBlocks", "vault.revertReparse"],
  ]);
  expect(ids).toEqual(expect.arrayContaining(["navigation.blockDetails", "block.hydrate.content"]));
  await agents.shutdown();
  expect(registry.discover()).toEqual([]);
});
