/*
 * Lets people see and adjust a package before it is made. An open request first has its passages
 * gathered, which yields the selectors; with these and the chosen options a preview is asked for,
 * and again whenever an option changes. The same request object is used for the preview and for
 * making the package, so what is made follows what was shown. The dialog is open as long as the
 * `packageRequest` store holds a request, and closing it means emptying that store.
 */
import { useQuery } from "@tanstack/react-query";
import { PackagePlus } from "lucide-react";
import { useState } from "react";
import type {
  ContextPackageDelivery,
  ContextPackageProfile,
} from "../../../../shared/context-packages/package-requests.ts";
import type {
  ContextPackagePreview,
  PreviewedContextPackage,
  QueuedContextPackage,
} from "../../../../shared/context-packages/package-results.ts";
import { useStore } from "../bridge/store.ts";
import { listNames } from "../formats/list-names.ts";
import { countOf } from "../formats/numbers.ts";
import { useModelCatalog } from "../models/use-model-catalog.ts";
import { Button } from "../primitives/button.tsx";
import { Dialog } from "../primitives/dialog.tsx";
import { TextField } from "../primitives/field.tsx";
import { Progress } from "../primitives/progress.tsx";
import { Segments } from "../primitives/segments.tsx";
import { Switch } from "../primitives/switch.tsx";
import { useSubmission } from "../primitives/use-submission.ts";
import { Problem } from "../problems/problem.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { queryClient } from "../queries/query-client.ts";
import { useVault } from "../queries/vault-context.ts";
import { describeCutOff, describeLeftOut, describeUnread } from "./describe-left-out.ts";
import { describeFit, describeSize } from "./describe-size.ts";
import { gatherPassages, type Passages } from "./gather-passages.ts";
import { LeftOut } from "./left-out.tsx";
import { PACKAGE_BUDGET } from "./package-budget.ts";
import { type PackageRequest, packageRequest } from "./package-request.ts";
import { askForPackages, keyOfPackages } from "./packages.ts";

/**
 * The values are the profiles that are sent with the request; people see only the labels.
 */
const EXTENTS = [
  { value: "full-content.v1", label: "Full text" },
  { value: "excerpt.v1", label: "Beginnings" },
] as const;

/** Whatever other programs may read keeps to what is open to AIs. */
const FOR_ANY_AI: readonly ContextPackageDelivery[] = [{ mode: "internal" }, { mode: "mcp-resource" }];
/**
 * Without the delivery as an MCP resource, which the switch for closed sources takes away.
 */
const FOR_ONESELF: readonly ContextPackageDelivery[] = [{ mode: "internal" }];

const close = () => packageRequest.set(null);

/** Shows what a package would hold before it is made. */
export default function PackageDialog() {
  // Closing unmounts the inner component, so the name, the options and the progress start afresh
  // with the next request.
  const request = useStore(packageRequest);
  return request && <PackageOf {...request} />;
}

function PackageOf({ what, readIds, title: name }: PackageRequest) {
  const { id: vaultId } = useVault();
  // May be undefined, which means that nobody has named it yet. The field then shows the title of
  // the first entry as soon as that is known.
  const [title, setTitle] = useState(name);
  const [profile, setProfile] = useState<ContextPackageProfile>("full-content.v1");
  const [withClosed, setWithClosed] = useState(false);
  const [share, setShare] = useState(0);
  // The random id is made once for each opening and stays the same while rendering. A second
  // opening therefore gathers anew, and with no time in the cache the old result is dropped when
  // the dialog closes.
  const gathering = useQuery({
    // Each choice is an object of its own.
    queryKey: ["passages", vaultId, useState(() => crypto.randomUUID())[0]],
    // The ids are read inside the query too, so a failure there is shown like one of gathering.
    // The signal lets gathering stop when the dialog is closed early.
    queryFn: async ({ signal }) => gatherPassages(vaultId, await readIds(), { signal, onProgress: setShare }),
    gcTime: 0,
  });
  const passages = gathering.data;
  // Serves as the key of the preview as well. Keys are compared by content, so a new object at
  // each rendering does no harm, while another profile or delivery asks for a new preview.
  const request = {
    vaultId,
    profile,
    budget: PACKAGE_BUDGET,
    selectors: passages?.selectors,
    deliveries: withClosed ? FOR_ONESELF : FOR_ANY_AI,
  };
  const previewing = useQuery({
    queryKey: ["package-preview", request],
    queryFn: async ({ signal }) =>
      (await askForPackages<PreviewedContextPackage>("preview", request, signal)).preview,
    // The preview from before stays visible while the next one is on its way, instead of the
    // progress bar. “Pack” is disabled during that time, as what is shown belongs to the earlier
    // options.
    placeholderData: (before) => before,
    enabled: passages !== undefined,
    gcTime: 0,
  });
  const preview = previewing.data;
  const usualTitle = passages?.titles[0] ?? "";
  const making = useSubmission(async () => {
    // A name that was emptied or holds only spaces falls back to the usual title. The usual one
    // may be longer than the field allows, so the cut to 200 is made here too. If both are empty,
    // no title is sent.
    const finalTitle = (title?.trim() || usualTitle).slice(0, 200) || undefined;
    await askForPackages<QueuedContextPackage>("generate", { ...request, title: finalTitle });
    // Not awaited: the dialog closes at once, and the list of packages catches up on its own.
    void queryClient.invalidateQueries({ queryKey: keyOfPackages(vaultId) });
    close();
  }, request);
  const error = gathering.error ?? previewing.error;
  // False while there is no preview; the button checks for that separately.
  const isEmpty = preview?.sourceAccounting.included === 0;
  return (
    <Dialog
      title={`Pack ${what} for an AI program`}
      description="The text is put together with its sources. It stays on this computer until you copy it, or until an AI program that is connected to Kestrune reads it."
      onClose={close}
      actions={
        <>
          <Button onClick={close}>Cancel</Button>
          <Button
            kind="primary"
            icon={PackagePlus}
            disabled={!preview || previewing.isFetching || isEmpty}
            busy={making.isPending}
            onClick={() => making.mutate()}
          >
            Pack
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-5">
        <TextField
          label="Name"
          value={title ?? usualTitle}
          maxLength={200}
          onChange={(event) => setTitle(event.target.value)}
        />
        <div>
          <Segments label="How much of each text" value={profile} options={EXTENTS} onChange={setProfile} />
        </div>
        <Switch
          label="Include what is closed to AIs"
          hint="Then the package is for you alone: connected AI programs can’t read it."
          checked={withClosed}
          onChange={setWithClosed}
        />
        {error ? (
          <Problem what="The text could not be put together." error={error} />
        ) : preview && passages ? (
          <Contents preview={preview} passages={passages} />
        ) : (
          <div className="rounded-lg bg-surface-1 p-4 dark:bg-surface-2">
            <p className="mb-2 text-text-secondary">Reading the text</p>
            <Progress label="Reading the text" value={share * 100} />
          </div>
        )}
        {making.isError && <Problem what="The package could not be made." error={making.error} />}
      </div>
    </Dialog>
  );
}

/**
 * Both are needed: the preview knows tokens and what is left out, and the passages know words,
 * titles and empty entries.
 */
interface ContentsProps {
  readonly preview: ContextPackagePreview;
  readonly passages: Passages;
}

function Contents({ preview, passages }: ContentsProps) {
  const { data: datastores = [] } = useDatastores();
  const { data: catalog } = useModelCatalog();
  const { tokenEstimate } = preview.estimates;
  // Goes by the profile of the preview and not by the one chosen in the dialog. These differ while
  // an earlier preview is still shown, and its words must match its tokens.
  const words = preview.profile === "excerpt.v1" ? passages.wordsOfBeginnings : passages.words;
  // Only models that could be used now count. While the catalogue is loading the list is empty,
  // and the fit is then told by the usual limits.
  const models = catalog?.models.filter(({ enabled, authenticated }) => enabled && authenticated) ?? [];
  const { emptyCount } = passages;
  // A preview gives no citations, so passages that are cut off are only counted here. Entries
  // without text are known from gathering alone.
  const leftOut = [
    ...describeLeftOut(preview, datastores),
    ...describeCutOff(preview.warnings.map(({ message }) => message)),
    ...describeUnread(preview.warnings),
    ...(emptyCount > 0 ? [`${countOf(emptyCount, "entry", "entries")} without text`] : []),
  ];
  // With reasons, something was chosen but none of it may or can go in; without any, there was
  // nothing to take.
  if (preview.sourceAccounting.included === 0) {
    return (
      <div role="status" className="rounded-lg bg-surface-1 p-4 dark:bg-surface-2">
        <p className="font-medium">
          {leftOut.length > 0 ? "Nothing of it can be put into a package." : "There is no text in it yet."}
        </p>
        <LeftOut reasons={leftOut} />
      </div>
    );
  }
  return (
    <div role="status" className="rounded-lg bg-surface-1 p-4 dark:bg-surface-2">
      <p className="text-base font-semibold">{describeSize(words)}</p>
      <p className="mt-0.5 text-text-secondary">{describeFit(tokenEstimate, models)}</p>
      <p className="mt-3 break-words text-text-secondary">From {listNames(passages.titles)}</p>
      <LeftOut reasons={leftOut} />
    </div>
  );
}
