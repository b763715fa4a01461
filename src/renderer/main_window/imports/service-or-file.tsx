import { useState } from "react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { useStore } from "../bridge/store.ts";
import type { TokenService } from "../settings/tokens/token-services.ts";
import { changeDraft, draftStore } from "./import-draft.ts";
import { ImportForm } from "./import-form.tsx";
import type { Importer } from "./importers.ts";
import { ServiceForm } from "./service-form.tsx";

interface ServiceOrFileProps {
  readonly importer: Importer;
  readonly service: TokenService;
  readonly updated: UiDatastore | undefined;
}

/** For services whose records can be fetched, or come from a file that they have exported. */
export function ServiceOrFile({ importer, service, updated }: ServiceOrFileProps) {
  const [wantsFile, setWantsFile] = useState(Boolean(updated?.sourceUri));
  // Each way may have its own names for the records, and would replace them all.
  const isSettled = updated !== undefined && importer.datasets !== undefined;
  // One may be dropped at any moment.
  const hasFile = useStore(draftStore).paths.length > 0;
  if (hasFile && !wantsFile && !isSettled) setWantsFile(true);
  if (!wantsFile) {
    const chooseFile = isSettled ? undefined : () => setWantsFile(true);
    return <ServiceForm importer={importer} service={service} updated={updated} onChooseFile={chooseFile} />;
  }
  const fetchInstead = () => {
    changeDraft({ paths: [] });
    setWantsFile(false);
  };
  return (
    <ImportForm
      importer={importer}
      updated={updated}
      isOnly={false}
      onFetchInstead={isSettled ? undefined : fetchInstead}
    />
  );
}
