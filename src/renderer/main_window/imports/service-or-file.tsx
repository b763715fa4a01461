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
  // One may be dropped at any moment.
  const hasFile = useStore(draftStore).paths.length > 0;
  if (hasFile && !wantsFile) setWantsFile(true);
  if (!wantsFile) {
    return <ServiceForm {...{ importer, service, updated }} onChooseFile={() => setWantsFile(true)} />;
  }
  const fetchInstead = () => {
    changeDraft({ paths: [] });
    setWantsFile(false);
  };
  return <ImportForm importer={importer} isOnly={false} updated={updated} onFetchInstead={fetchInstead} />;
}
