/*
 * Shows one package as a screen of numbered parts, with buttons to step through them, copy the
 * text or open a menu. Two queries run in a row: the manifest comes first and lists the chunks,
 * then the text of the chosen chunk is read. The part number lives in the route, so stepping means
 * going to another route, which in turn changes the key of the second query.
 */
import { useQuery } from "@tanstack/react-query";
import { ChevronLeft, ChevronRight, Copy, Ellipsis } from "lucide-react";
import type { ContextPackageManifest } from "../../../../shared/context-packages/package-manifest.ts";
import type { ContextPackageSummary } from "../../../../shared/context-packages/package-results.ts";
import { countOf } from "../formats/numbers.ts";
import { Button } from "../primitives/button.tsx";
import { IconButton } from "../primitives/icon-button.tsx";
import { Menu } from "../primitives/menu.tsx";
import { Screen } from "../primitives/screen.tsx";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { Problem } from "../problems/problem.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { goTo, useRoute } from "../routing/route.ts";
import { describeCutOff, describeLeftOut, describeUnread } from "./describe-left-out.ts";
import { LeftOut } from "./left-out.tsx";
import { copyPackage, packageMenu, readManifest, readPart } from "./package-tasks.ts";
import { PackageText } from "./package-text.tsx";
import { nameOf } from "./packages.ts";

/** The text of a package as an AI gets it, part by part. */
export function OnePackage({ summary }: { readonly summary: ContextPackageSummary }) {
  const { jobId, vaultId } = summary;
  const { data: datastores = [] } = useDatastores();
  // Parts are counted from 1. A missing, zero, negative or unreadable number in the route leads to
  // part 1.
  const part = Math.max(1, Number(useRoute().params.part ?? 1) || 1);
  const { data: manifest, error: lack } = useQuery({
    queryKey: ["package", vaultId, jobId],
    queryFn: () => readManifest(summary),
  });
  // Undefined until the manifest is there, which keeps the next query from starting.
  const chunk = manifest?.chunks[part - 1];
  const {
    data: text,
    error,
    refetch,
  } = useQuery({
    queryKey: ["package-part", vaultId, jobId, part],
    // The assertions rest on `enabled` below: a chunk exists only if the manifest does.
    queryFn: () => readPart(vaultId, manifest!.packageId, chunk!.chunkId),
    enabled: chunk !== undefined,
  });
  // Until the manifest has arrived this is 1, so the buttons for stepping stay hidden.
  const count = manifest?.chunks.length ?? 1;
  // Replaces the route, so that stepping through many parts doesn't leave an entry in the history
  // for each.
  const show = (next: number) => goTo(`/packages/${jobId}`, { part: next }, { replace: true });
  // Copying has a button of its own, so it is taken out of the menu, where it is recognised by its
  // icon. What was left out is told only below the last part, where the text ends.
  return (
    <Screen
      title={nameOf(summary)}
      width="text"
      description={manifest && countOf(Object.keys(manifest.citationMap).length, "passage")}
      actions={
        <>
          {count > 1 && (
            <div className="flex items-center">
              <IconButton
                icon={ChevronLeft}
                label="Earlier part"
                disabled={part <= 1}
                onClick={() => show(part - 1)}
              />
              <span className="text-text-secondary tabular-nums">
                Part {part} of {count}
              </span>
              <IconButton
                icon={ChevronRight}
                label="Next part"
                disabled={part >= count}
                onClick={() => show(part + 1)}
              />
            </div>
          )}
          <Button icon={Copy} onClick={() => void copyPackage(summary)}>
            Copy the text
          </Button>
          <Menu groups={packageMenu(summary).map((group) => group.filter(({ icon }) => icon !== Copy))}>
            <IconButton icon={Ellipsis} label="More" />
          </Menu>
        </>
      }
    >
      {(lack ?? error) ? (
        <Problem what="The package could not be read." error={lack ?? error} onRetry={() => void refetch()} />
      ) : text === undefined ? (
        <SkeletonLines />
      ) : (
        <>
          <PackageText text={text} citations={manifest!.citationMap} />
          {part === count && <LeftOut reasons={listReasons(manifest!, datastores)} />}
        </>
      )}
    </Screen>
  );
}

/**
 * The whole inventory can be passed as `leftOut`, because only items with the reason for closed
 * sources are picked from it. The manifest has the citations, so passages that were cut off can be
 * named by their titles here.
 */
const listReasons = (
  { sourceAccounting, sourceInventory, projection, citationMap, warnings }: ContextPackageManifest,
  datastores: Parameters<typeof describeLeftOut>[1],
) => [
  ...describeLeftOut({ sourceAccounting, leftOut: sourceInventory }, datastores),
  ...describeCutOff(projection.lossiness, citationMap),
  ...describeUnread(warnings),
];
