/*
 * Decides from the route which step of an import to show: the list of several imports, the choice
 * of an importer, a service or file, or the form. The checks run in that order, and the first that
 * fits wins. A source named in the route is looked up first, since its own kind of data settles
 * the importer.
 */
import { useStore } from "../bridge/store.ts";
import { Screen } from "../primitives/screen.tsx";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { useListInstead } from "../routing/places.ts";
import { useRoute } from "../routing/route.ts";
import { TOKEN_SERVICES } from "../settings/tokens/token-services.ts";
import { ImportForm } from "./import-form.tsx";
import { ImporterChoice } from "./importer-choice.tsx";
import { findImporter, IMPORTERS } from "./importers.ts";
import { ServiceOrFile } from "./service-or-file.tsx";
import { severalStore } from "./several/several-draft.ts";
import { SeveralImports } from "./several/several-imports.tsx";

/** First the kind of export, unless that is clear, then the export itself. */
export function NewImport() {
  const { kind, source, among, several } = useRoute().params;
  const { rows, refused } = useStore(severalStore);
  const datastores = useDatastores();
  // The route holds the ID as text, hence String. A source that is being deleted counts as gone.
  const updated = datastores.data?.find(({ _id, status }) => String(_id) === source && status !== "deleting");
  useListInstead(source !== undefined && datastores.isSuccess && !updated);
  // Without this wait, the form would open as if for a new source until the list of sources has
  // come.
  if (source && datastores.isPending) {
    return (
      <Screen title="Import something" width="text">
        <SkeletonLines />
      </Screen>
    );
  }
  if (several && rows.length + refused.length > 0) return <SeveralImports />;
  const isOnly = IMPORTERS.length === 1;
  // The source's own kind goes before the one in the route.
  const wanted = findImporter(updated?.datasourceName ?? kind);
  const importer = wanted ?? (isOnly ? IMPORTERS[0] : undefined);
  if (!importer) return <ImporterChoice key={among} among={among?.split(",")} />;
  const service = importer.isRemote && TOKEN_SERVICES.find(({ id }) => id === importer.id);
  // A different importer or source gives a new key, so React starts the form afresh instead of
  // carrying its state over.
  const key = `${importer.id} ${updated?.guid}`;
  if (service)
    return <ServiceOrFile key={key} importer={importer} service={service} updated={wanted && updated} />;
  // If no importer fits the source, the only one may still be shown, but then without the source
  // to update.
  return <ImportForm key={key} importer={importer} isOnly={isOnly} updated={wanted && updated} />;
}
