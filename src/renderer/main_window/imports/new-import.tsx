import { Screen } from "../primitives/screen.tsx";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { useRoute } from "../routing/route.ts";
import { ImportForm } from "./import-form.tsx";
import { ImporterChoice } from "./importer-choice.tsx";
import { findImporter, IMPORTERS } from "./importers.ts";

/** First the kind of export, unless that is clear, then the export itself. */
export function NewImport() {
  const { kind, source, among } = useRoute().params;
  const datastores = useDatastores();
  if (source && datastores.isPending) {
    return (
      <Screen title="Import something" width="text">
        <SkeletonLines />
      </Screen>
    );
  }
  const updated = datastores.data?.find(({ _id, status }) => String(_id) === source && status !== "deleting");
  const isOnly = IMPORTERS.length === 1;
  const wanted = findImporter(updated?.datasourceName ?? kind);
  const importer = wanted ?? (isOnly ? IMPORTERS[0] : undefined);
  if (!importer) return <ImporterChoice key={among} among={among?.split(",")} />;
  return (
    <ImportForm
      key={`${importer.id} ${updated?.guid}`}
      importer={importer}
      isOnly={isOnly}
      updated={wanted && updated}
    />
  );
}
