/*
 * Checks `verifyLink` on a history of three imported events: it verifies the event asked for and
 * refuses one beyond the tip or a datastore without any.
 */
import { expect, it } from "vitest";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { BlockHistory, noteBlocks } from "./testing/block-history.ts";
import { verifyLink } from "./verify-link.ts";

OTelLoggerFactory.setLogLevel("error");

it("verifies the one event that it is asked about", async () => {
  const history = await BlockHistory.create();
  for (let state = 1; state <= 3; state += 1) await history.import(noteBlocks(state));
  const verify = (sequence: number) => verifyLink({ ...history.options, sequence });

  expect(await verify(1)).toMatchObject({ verdict: "v2-invertibility", match: true });
  // Event 1 has its verdict from the call above and is passed over. The array must match in length
  // too, so neither 1 nor the tip 3 may turn up here.
  const { results } = await history.verifyChain({ onlyUnverified: true });
  expect(results).toMatchObject([{ sequence: 2 }]);

  const { datastoreGuid } = history;
  await expect(verify(4)).rejects.toThrow(
    `Cannot verify link 4 of '${datastoreGuid}': sequence exceeds tip 3.`,
  );
  await expect(verifyLink({ ...history.options, datastoreGuid: "gone", sequence: 1 })).rejects.toThrow(
    "Cannot verify link 1 of 'gone': no reconstructable tip (no event with an on-disk package).",
  );
});
