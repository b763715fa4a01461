/*
 * Starts the window: it sets up the followers, fetches what the first screen needs, and only then
 * renders the app. The order matters, because the followers are called before the first await and
 * so precede the fetching. Reading the open answers comes last and holds nothing up.
 */
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { SharedUiChannel } from "../../../shared/channels/shared-ui.ts";
import { App } from "./app.tsx";
import { followColorMode } from "./appearance/color-mode.ts";
import { followLostDrafts } from "./ask/composer/follow-lost-drafts.ts";
import { followAnswers, readOpenAnswers } from "./ask/live/follow-answers.ts";
import { bridge } from "./bridge/bridge.ts";
import { followUnhandledErrors } from "./bridge/write-log.ts";
import { followExports } from "./exports/export-runs.ts";
import { leaveCrashingScreen } from "./frame/leave-crashing-screen.ts";
import { fetchFirstScreen } from "./frame/screens.ts";
import { followImports } from "./imports/import-runs.ts";
import { followFailures } from "./notifications/failures.ts";
import { followWaiting } from "./notifications/waiting.ts";
import { followLostDocuments } from "./projects/documents/follow-lost-documents.ts";
import { accountQuery } from "./queries/account.ts";
import { followFeatureFlags } from "./queries/feature-flags.ts";
import { followChanges } from "./queries/follow-changes.ts";
import { queryClient } from "./queries/query-client.ts";
import { activeVaultQuery } from "./queries/vaults.ts";
import { followQuestions } from "./questions/use-questions.ts";
import { followLinks } from "./routing/follow-links.ts";
import { followPlaces } from "./routing/places.ts";
import { followTasks } from "./settings/schedules/tasks.ts";
import { followLostVaults } from "./vaults/forget-vaults.ts";
import { followRebuilds } from "./vaults/vault-rebuilds.ts";
import { Welcome } from "./welcome/welcome-part.ts";

followUnhandledErrors();
leaveCrashingScreen();
followColorMode();
followFeatureFlags();
// The same client is filled by the prefetches below and used for the account check, so it has to
// be this one that follows the changes.
followChanges(queryClient);
followFailures();
followWaiting();
followQuestions(queryClient);
followAnswers();
followLostDrafts();
followImports();
followExports();
followTasks();
followRebuilds();
followLinks();
followPlaces();
followLostVaults();
followLostDocuments();
// They come in development only.
bridge.on(SharedUiChannel.DEBUG_EVENTS, (event) => console.debug(event));
// React would show nothing for a third of a second if it had to wait for them itself.
await Promise.all([
  queryClient.prefetchQuery(accountQuery),
  queryClient.prefetchQuery(activeVaultQuery),
  fetchFirstScreen(),
]);
// A prefetch that fails doesn't throw but leaves no data. The account then counts as not
// onboarded, and the welcome part is fetched as well.
if (!queryClient.getQueryData(accountQuery.queryKey)?.user.onboarded) await Welcome.fetch();
// The page must have an element with the id "root"; createRoot throws without it.
createRoot(document.getElementById("root")!).render(
  <StrictMode>
    <App />
  </StrictMode>,
);
// Not awaited, as nothing after it depends on the result.
void readOpenAnswers();
