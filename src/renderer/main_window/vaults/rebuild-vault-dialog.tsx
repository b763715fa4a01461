/*
 * Leads through the rebuild of one vault in three views: the plan, the progress and the result.
 * The entry in rebuildStore decides which is shown, so the dialog can be closed and opened again
 * without losing its place. The plan reads what the folder and the old database offer and starts
 * the rebuild with those sources. A failed rebuild returns to the plan with its problem. Leaving
 * the plan or the result forgets the entry, while leaving the progress view keeps it.
 */
import { useMutation } from "@tanstack/react-query";
import { Check, Database, Hammer, Minus } from "lucide-react";
import type { ReactNode } from "react";
import type { RecordCount } from "../../../../shared/vaults/written-records.ts";
import type { RebuildableVault } from "../../../main/services/vault-repair/vault-repair-channel-config.ts";
import { useStore } from "../bridge/store.ts";
import { countOf } from "../formats/numbers.ts";
import { formatDay } from "../formats/times.ts";
import { Button } from "../primitives/button.tsx";
import { Dialog } from "../primitives/dialog.tsx";
import { Progress } from "../primitives/progress.tsx";
import { Skeleton } from "../primitives/skeleton.tsx";
import { Problem } from "../problems/problem.tsx";
import { useRebuildableVault } from "../problems/vault-condition.ts";
import { useAccount } from "../queries/account.ts";
import { useActiveVault, useVaults } from "../queries/vaults.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import { switchVault } from "./switch-vault.ts";
import { closeVaultDialog } from "./vault-dialog-state.ts";
import {
  cancelRebuild,
  forgetRebuild,
  isPartial,
  rebuildStore,
  startRebuild,
  type VaultRebuild,
} from "./vault-rebuilds.ts";

interface RebuildVaultDialogProps {
  readonly vaultId: string;
  /** For a vault that is not on the list. */
  readonly name?: string | undefined;
}

type Sources = RebuildableVault["sources"];

/** Makes a vault anew from what its folder holds: what will come back, how far it is, and what has come back. */
export function RebuildVaultDialog({ vaultId, name }: RebuildVaultDialogProps) {
  // The hooks all come before the first return below, so their order stays the same when the state
  // changes from one view to the next.
  const rebuild = useStore(rebuildStore).find((each) => each.vaultId === vaultId);
  const { data: vaults } = useVaults(useAccount().user.id);
  // The list's name wins, as it is the current one. The indicator in the frame passes only the id,
  // so for a vault that isn't listed the name kept with the rebuild has to serve.
  const vaultName =
    vaults?.find(({ id }) => id === vaultId)?.name ?? name ?? rebuild?.name ?? "Unnamed vault";
  if (rebuild?.state === "running") return <RunningRebuild rebuild={rebuild} />;
  if (rebuild?.state === "done") return <FinishedRebuild rebuild={rebuild} name={vaultName} />;
  // Reached without an entry, and with one that is neither running nor done. In the second case
  // its problem, if any, is shown above the plan.
  return <RebuildPlan vaultId={vaultId} name={vaultName} problem={rebuild?.problem} />;
}

interface RebuildPlanProps {
  readonly vaultId: string;
  readonly name: string;
  /** Why it did not work the last time. */
  readonly problem: string | undefined;
}

function RebuildPlan({ vaultId, name, problem }: RebuildPlanProps) {
  const { user } = useAccount();
  // Until the data is there, a placeholder stands in and the button is disabled. It stays disabled
  // when there is neither a source nor a readable record, as nothing could come back then.
  const { data, error, refetch } = useRebuildableVault(vaultId);
  const start = useMutation({
    // Takes all sources, those in the folder and those known only from the old database. The two
    // lists in the dialog merely split them for display.
    mutationFn: (sources: Sources) => startRebuild({ vaultId, name, sources }, user.id),
  });
  // Forgetting the entry also drops the problem of the last attempt, which would otherwise greet
  // the user at the next opening.
  const close = () => {
    forgetRebuild(vaultId);
    closeVaultDialog();
  };
  // An error from starting goes before the problem kept in the store. That one is a plain text and
  // is wrapped, since Problem is given an error.
  const failure = start.error ?? (problem !== undefined ? new Error(problem) : undefined);
  return (
    <Dialog
      title={`Rebuild “${name}”`}
      description="Kestrune has kept a copy of every import in the vault’s folder. From these it makes a new database. Nothing is deleted: the old one is kept beside it."
      onClose={close}
      actions={
        <>
          <Button onClick={close}>Cancel</Button>
          <Button
            kind="primary"
            icon={Hammer}
            disabled={!data || (data.sources.length === 0 && listReadable(data.records).length === 0)}
            busy={start.isPending}
            onClick={() => data && start.mutate(data.sources)}
          >
            Rebuild the vault
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-5">
        {failure && <Problem what="The vault could not be rebuilt. It is as it was." error={failure} />}
        {error && <Problem what="The vault’s folder could not be read." error={error} onRetry={refetch} />}
        {!data && !error && <Skeleton className="h-24" />}
        {data && <InFolder sources={data.sources.filter(({ isInFolder }) => isInFolder)} />}
        {data && (
          <InOldDatabase
            sources={data.sources.filter(({ isInFolder }) => !isInFolder)}
            records={listReadable(data.records)}
            copyTime={data.copyTime}
          />
        )}
        {data && (
          <Part title="This does not come back">
            {data.isDatabaseLost ? (
              <LossLine>
                Projects, collections and tags, unless you first put a copy of the old database in its place
              </LossLine>
            ) : (
              data.records === null && (
                <LossLine>
                  Projects, collections, tags and kept summaries: they were in the old database, which can’t
                  be read
                </LossLine>
              )
            )}
            {data.copyTime !== undefined && (
              <LossLine>
                What you have changed in projects, collections and tags since {formatDay(data.copyTime)}
              </LossLine>
            )}
            <LossLine>What Activity has listed so far, and the earlier states of your sources</LossLine>
          </Part>
        )}
      </div>
    </Dialog>
  );
}

function InFolder({ sources }: { sources: Sources }) {
  // This can stand above a filled second list: sources that aren't in the folder may still come
  // from the old database.
  if (sources.length === 0) return <p>There is no import in the vault’s folder that could be read.</p>;
  return (
    <Part title="This comes back, with its files">
      {sources.map((source) => (
        <SourceLine key={source.guid} source={source} />
      ))}
    </Part>
  );
}

interface InOldDatabaseProps {
  readonly sources: Sources;
  /**
   * Already passed through listReadable, which drops counts of 0 and null and whatever is marked
   * as a part. Of projects 2, tags 0 and packages null, only the projects remain.
   */
  readonly records: readonly RecordCount[];
  /**
   * Undefined when the records come from the old database itself and not from a copy of it.
   */
  readonly copyTime: number | undefined;
}

function InOldDatabase({ sources, records, copyTime }: InOldDatabaseProps) {
  // With neither sources nor records, the title would stand over an empty list.
  if (sources.length + records.length === 0) return null;
  const origin =
    copyTime === undefined ? "the old database" : `the copy of the database of ${formatDay(copyTime)}`;
  return (
    <Part title={`This comes back from ${origin}`}>
      {sources.map((source) => (
        <SourceLine key={source.guid} source={source} />
      ))}
      {records.map((count) => (
        <RecordLine key={count.record}>
          {count.record === "projects"
            ? `${describeRecords(count)}, with all that you wrote there`
            : describeRecords(count)}
        </RecordLine>
      ))}
    </Part>
  );
}

/** Without what comes together with others. */
const listReadable = (records: RebuildableVault["records"]): RecordCount[] =>
  records?.filter(({ count, isPart }) => count && !isPart) ?? [];

/** "2 projects", or "some projects" where nobody can tell how many. */
const describeRecords = ({ names: [one, many], count }: RecordCount): string =>
  count === null ? `some ${many}` : countOf(count, one, many);

const LossLine = ({ children }: { children: ReactNode }) => (
  <Line icon={<Minus aria-hidden className="size-4 shrink-0 text-text-tertiary" />}>{children}</Line>
);

const RecordLine = ({ children }: { children: ReactNode }) => (
  <Line icon={<Database aria-hidden className="size-4 shrink-0 text-text-secondary" />}>{children}</Line>
);

function SourceLine({ source }: { source: Sources[number] }) {
  // Renamed with a capital letter because JSX takes a lowercase tag for an HTML element.
  const { icon: Icon } = kindOf(source.datasourceName);
  return (
    <Line icon={<Icon aria-hidden className="size-4 text-text-secondary" />}>
      <span className="min-w-0 flex-1 truncate">{source.name}</span>
    </Line>
  );
}

function RunningRebuild({ rebuild }: { rebuild: VaultRebuild }) {
  // Closing this view leaves the rebuild and its entry alone. Only “Stop” cancels it.
  const { vaultId, name, sources, current, progress } = rebuild;
  // The index starts at 0, so it is compared with undefined and not merely tested for truth. With
  // three sources, a current of 0 reads the first and shows “1 of 3”.
  const source = current === undefined ? undefined : sources[current];
  // Without a source, progress tells the beginning from the end: at 0 the text is “Getting ready”,
  // above 0 it is “Making everything searchable”. While a source is being read, its name is shown
  // instead.
  const isMakingSearchable = progress > 0 && !source;
  return (
    <Dialog
      title={`Rebuilding “${name}”`}
      description="You can go on with something else meanwhile. Only imports into this vault have to wait."
      width="small"
      onClose={closeVaultDialog}
      actions={
        <>
          <Button onClick={() => void cancelRebuild(vaultId)}>Stop</Button>
          <Button kind="primary" onClick={closeVaultDialog}>
            Go on in the background
          </Button>
        </>
      }
    >
      <Progress label="Rebuilding" value={progress} />
      <p role="status" className="mt-2 flex justify-between gap-3 text-text-secondary">
        <span className="min-w-0 truncate">
          {source
            ? `Reading ${source.name}`
            : isMakingSearchable
              ? "Making everything searchable"
              : "Getting ready"}
        </span>
        {source && sources.length > 1 && (
          <span className="whitespace-nowrap tabular-nums">
            {current! + 1} of {sources.length}
          </span>
        )}
      </p>
    </Dialog>
  );
}

function FinishedRebuild({ rebuild, name }: { rebuild: VaultRebuild; name: string }) {
  // An empty leftBehind hides the part about the old database. A filled one is listed record by
  // record, where a null count reads “some projects”. A missing one gives a single general line in
  // its place.
  const { vaultId, sources, broughtBack, leftBehind, incomplete } = rebuild;
  const isOpen = useActiveVault()?.id === vaultId;
  // Undefined as long as the list lacks the vault. The dialog then offers only “Done”, as it does
  // when the vault is already open.
  const vault = useVaults(useAccount().user.id).data?.find(({ id }) => id === vaultId);
  const isBack = ({ guid }: Sources[number]) => broughtBack.includes(guid);
  // Each source lands in one of three groups. With sources A, B and C, broughtBack A and B, and
  // incomplete B, A gets a check mark, B is listed as incomplete and C as not readable.
  const lost = sources.filter((source) => !isBack(source));
  const isWhole = ({ guid }: Sources[number]) => !incomplete.includes(guid);
  // Being back is asked first, so a source that is marked incomplete but never came back counts as
  // lost and isn't listed twice.
  const partial = sources.filter((source) => isBack(source) && !isWhole(source));
  // The result is shown once: without its entry, opening the dialog again starts with a new plan.
  const close = () => {
    forgetRebuild(vaultId);
    closeVaultDialog();
  };
  const open = async () => {
    // The dialog goes before the switch, because the frame and its dialogs change with the active
    // vault.
    close();
    // The button for this appears only with a listed vault, so the check never turns a click into
    // nothing.
    if (vault) await switchVault(vault);
  };
  return (
    <Dialog
      title={isPartial(rebuild) ? `Most of “${name}” is back` : `“${name}” is back`}
      description={sources.length > 0 ? `${countOf(broughtBack.length, "source")} came back.` : undefined}
      width="small"
      onClose={close}
      actions={
        isOpen || !vault ? (
          <Button kind="primary" onClick={close}>
            Done
          </Button>
        ) : (
          <>
            <Button onClick={close}>Close</Button>
            <Button kind="primary" onClick={open}>
              Open the vault
            </Button>
          </>
        )
      }
    >
      <div className="flex flex-col gap-5">
        <ul className="flex flex-col">
          {sources
            .filter((source) => isBack(source) && isWhole(source))
            .map((source) => (
              <Line key={source.guid} icon={<Check aria-hidden className="size-4 text-success-foreground" />}>
                <span className="min-w-0 truncate">{source.name}</span>
              </Line>
            ))}
        </ul>
        {partial.length > 0 && (
          <Part title="This is incomplete">
            {partial.map((source) => (
              <SourceLine key={source.guid} source={source} />
            ))}
            <p className="mt-1 text-text-secondary">
              Part of it could not be read. To have the rest, import it again from where it came.
            </p>
          </Part>
        )}
        {lost.length > 0 && (
          <Part title="This could not be read">
            {lost.map((source) => (
              <SourceLine key={source.guid} source={source} />
            ))}
            <p className="mt-1 text-text-secondary">
              Its files stay in the vault’s folder. You can import it again from where it came.
            </p>
          </Part>
        )}
        {leftBehind?.length !== 0 && (
          <Part title="This could not be read in the old database">
            {leftBehind?.map((count) => (
              <RecordLine key={count.record}>{describeRecords(count)}</RecordLine>
            )) ?? <RecordLine>Projects, collections, tags and kept summaries</RecordLine>}
            <p className="mt-1 text-text-secondary">The old database is kept beside the new one.</p>
          </Part>
        )}
      </div>
    </Dialog>
  );
}

/**
 * Draws its title even without children, so callers leave it out when they have nothing to list.
 * The part about losses has one line that is always there.
 */
const Part = ({ title, children }: { title: string; children: ReactNode }) => (
  <section>
    <h3 className="mb-1 font-medium">{title}</h3>
    <ul className="flex flex-col text-left">{children}</ul>
  </section>
);

/**
 * Renders a list item, so it has to stand inside a list, such as the one that Part provides.
 */
const Line = ({ icon, children }: { icon: ReactNode; children: ReactNode }) => (
  <li className="flex items-center gap-2.5 py-1">
    {icon}
    {children}
  </li>
);
