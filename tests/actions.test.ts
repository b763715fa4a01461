/*
 * Tests actions against the started application. The first test imports a page and asks about its
 * block over the channels that the window uses. The second compares a table in the source with
 * what the running application prints about its own actions.
 */
import { join } from "node:path";
import { expect, it } from "vitest";
import type { ActionAnswer } from "../shared/actions/action-request.ts";
import { ActionRegistryIpcChannel } from "../shared/channels/actions.ts";
import { DataGridIpcChannel } from "../shared/channels/data-grid.ts";
import { V2TestIpcChannel } from "../shared/channels/import.ts";
import type { DatabasesResponse, DataGridQueryResponse } from "../shared/data-grid/data-grid-requests.ts";
import { BRIDGE_DATASTORE_PREDICATE_FIELDS } from "../src/main/services/agent/tools/bridge/narrow-bridged-input-to-datastore-scope.ts";
import { ask } from "./support/ask.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

it("A page finds its way from a block to what surrounds it", async () => {
  const page = await startApplication().mainPage();
  // Takes the `data` out of an answer. `invoke` below keeps the whole answer, since its `success`
  // and `error` are what is tested.
  const read = async <Data>(channel: string, request?: object) =>
    ((await ask(page, channel, request)) as { data: Data }).data;
  const { databases } = await read<DatabasesResponse>(DataGridIpcChannel.GET_DATABASES);
  await read(V2TestIpcChannel.START_IMPORT, {
    datasourceName: "test",
    datastoreName: "Notes",
    datastoreDescription: "",
    importType: "manual",
    source: { type: "data", data: { pages: [{ id: "plan", title: "Plan" }] } },
  });
  const query = {
    database: databases[0]!.id,
    entity: "blocks",
    filters: [],
    sorts: [],
    pagination: { limit: 5 },
  };
  // Blocks may appear only after the import's start has been answered, so the query is repeated
  // until there is a first row.
  const found = await until(async () => {
    const { data } = await read<DataGridQueryResponse<{ _id: number }>>(DataGridIpcChannel.QUERY, query);
    return data[0];
  });
  const id = found!._id;

  const invoke = (actionId: string, input: object) =>
    ask(page, ActionRegistryIpcChannel.INVOKE, { actionId, input }) as Promise<ActionAnswer>;
  expect(await invoke("navigation.getBlockContext", { uri: `kestrune://block/${id}` })).toMatchObject({
    success: true,
    data: { block: { id: id, datastoreName: "Notes" }, notFound: false },
  });
  // The same block was found a moment ago, so the refusal is about the action and not about the
  // id.
  expect(await invoke("vault.reparseBlocks", { blockIds: [id] })).toMatchObject({
    success: false,
    error: { type: "renderer-allowlist-denied" },
  });
});

it("The assistant knows of every action which field of its input names the datastores", async () => {
  // This entry stands in for the usual one and prints the scopes when it gets the signal.
  const application = startApplication({
    entry: join(import.meta.dirname, "support/telling-data-scopes.ts"),
  });
  await application.mainPage();
  // Sent only once the main page is there: a process that has no handler yet is ended by this
  // signal.
  application.process.kill("SIGUSR2");
  // The pattern includes the line break, so a line that has arrived only in part does not match
  // and is waited for.
  const told = await until(() => /^NARROWED: (.+)\n/m.exec(application.output)?.[1]);
  // Builds the expected scopes from the table. A field named `scope` also gets
  // `stripProjectPredicate: true`, while with any other name that key is absent.
  const known = Object.entries(BRIDGE_DATASTORE_PREDICATE_FIELDS).map(([id, field]) => [
    id,
    { kind: "datastore-predicate", field, ...(field === "scope" && { stripProjectPredicate: true }) },
  ]);
  const explanation =
    "BRIDGE_DATASTORE_PREDICATE_FIELDS has to say the same as the `dataScope` of the actions";
  expect(JSON.parse(told!), explanation).toEqual(Object.fromEntries(known));
});
