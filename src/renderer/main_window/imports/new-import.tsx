import { Screen } from "../primitives/screen.tsx";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { Problem } from "../problems/problem.tsx";
import { useRoute } from "../routing/route.ts";
import { ImportForm } from "./import-form.tsx";
import { ImporterChoice } from "./importer-choice.tsx";
import { useImporters } from "./importers.ts";

/** First the kind of export, unless there is only one, then the export itself. */
export function NewImport() {
  const { kind } = useRoute().params;
  const { data: importers, error, refetch } = useImporters();
  if (!importers) {
    return (
      <Screen title="Import something" width="text">
        {error ? (
          <Problem what="The kinds of exports could not be listed." error={error} onRetry={() => refetch()} />
        ) : (
          <SkeletonLines />
        )}
      </Screen>
    );
  }
  const importer = importers.length === 1 ? importers[0] : importers.find(({ id }) => id === kind);
  if (!importer) return <ImporterChoice importers={importers} />;
  return <ImportForm key={importer.id} importer={importer} isOnly={importers.length === 1} />;
}
