import { Screen } from "../primitives/screen.tsx";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { Problem } from "../problems/problem.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { useRoute } from "../routing/route.ts";
import { ImportForm } from "./import-form.tsx";
import { ImporterChoice } from "./importer-choice.tsx";
import { useImporters } from "./importers.ts";

/** First the kind of export, unless that is clear, then the export itself. */
export function NewImport() {
  const { kind, source } = useRoute().params;
  const { data: importers, error, refetch } = useImporters();
  const datastores = useDatastores();
  if (!importers || (source && datastores.isPending)) {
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
  const updated = datastores.data?.find(({ _id, status }) => String(_id) === source && status !== "deleting");
  const isOnly = importers.length === 1;
  const wanted = importers.find(({ id }) => id === (updated?.datasourceName ?? kind));
  const importer = wanted ?? (isOnly ? importers[0] : undefined);
  if (!importer) return <ImporterChoice importers={importers} />;
  return (
    <ImportForm
      key={`${importer.id} ${updated?.guid}`}
      importer={importer}
      isOnly={isOnly}
      updated={wanted && updated}
    />
  );
}
