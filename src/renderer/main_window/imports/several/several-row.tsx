/*
 * Draws one row of the list, with only those controls that its plan calls for. It keeps no state
 * of its own: each choice is written to the row in the store by changeRow, and comes back as a new
 * plan through the props. What the person chose is read from the row, and what follows from it
 * from the plan. Problems appear above the controls, one at a time.
 */
import { FileQuestionMark, X } from "lucide-react";
import { formatBytes } from "../../../../../shared/format-bytes.ts";
import { countOf } from "../../formats/numbers.ts";
import { TextInput } from "../../primitives/field.tsx";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Select } from "../../primitives/select.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { kindOf } from "../../sources/datasource-kinds.ts";
import { FilesMode } from "../files-mode.tsx";
import { findImporter } from "../importers.ts";
import { NAME_TAKEN } from "../new-source-fields.tsx";
import { takeStep } from "../open-dropped.ts";
import { nameWithPrice } from "../price-of-kind.ts";
import { Refused } from "../refused.tsx";
import { UPDATE_THERE } from "../target-choice.tsx";
import type { RowPlan } from "./plan-rows.ts";
import { changeRow, removeRow, takeStepInRow } from "./several-draft.ts";

/**
 * Values in the choice of destination that stand beside the GUIDs of sources. When picked, they
 * are translated for the row's target: TOGETHER becomes undefined, NEW_SOURCE becomes null, and a
 * GUID is kept as it is. The difference between undefined and null therefore has to survive
 * wherever a row is changed.
 */
const NEW_SOURCE = "new";
const TOGETHER = "together";

/**
 * isLooking and error come from the query that looks into this row's export, so they can change
 * while the plan is still incomplete.
 */
interface SeveralRowFieldsProps {
  readonly plan: RowPlan;
  readonly title: string;
  readonly isLooking: boolean;
  readonly error: Error | null;
}

/** What one of the exports is, and where it goes. */
export function SeveralRowFields({ plan, title, isLooking, error }: SeveralRowFieldsProps) {
  // These settle which controls appear. While found is undefined and there are sources to update,
  // the row doesn't count as new and has no name field yet; without such sources the field is
  // there from the start. Contents of a folder get no choice of destination: with a target the row
  // just names it, and otherwise a hint says where to update another source.
  const { row, importer, found, exportCount, updatable, target, companion, isJoining } = plan;
  // An open row shows its destination as blank, so that the placeholder asks for it instead of a
  // default looking chosen. With perFileNames the single name field goes away, as every file
  // brings its own name.
  const { isOpen, name, perFileNames } = plan;
  // Until the export is known, it may still turn out to belong to a source.
  const isNew = !target && !isOpen && !isJoining && (found !== undefined || updatable.length === 0);
  const { icon: Icon } = importer ? kindOf(importer.id) : { icon: FileQuestionMark };
  // Only the first of these is shown: an error from looking into the export, then a name that is
  // taken, then the failure of the last start. A row that failed and whose name is now taken shows
  // the latter. The plan's obstacle appears only when there is none of the three.
  const mistake = error ? explainBriefly(error) : plan.isNameTaken ? NAME_TAKEN : row.failure;
  // Kinds without an importer can't be chosen. If one is left and the importer is known, its name
  // is plain text; without an importer the choice is shown however few there are. Picking a kind
  // also resets isPerFile and target, so that choices made for the former kind don't carry over.
  const kinds = row.possibleKinds.filter(({ kind }) => findImporter(kind));
  return (
    <li className="flex items-start gap-3 px-3 py-3">
      <Icon aria-hidden className="mt-1.5 size-4 shrink-0 text-text-tertiary" />
      <div className="min-w-0 flex-1">
        <p className="py-1 wrap-anywhere" title={row.paths.join("\n")}>
          <span className="font-medium">{title}</span>
          <span className="text-text-secondary">
            {found && exportCount > 1 && `, the latest of ${exportCount} exports in it, “${found.name}”`}
            {row.paths.length === 1 && row.fileCount !== undefined && row.fileCount > 1 && (
              <>, {countOf(row.fileCount, "file")}</>
            )}
            {found?.contents && `, ${formatBytes(found.contents.totalBytes)}`}
            {isLooking && ", looking into it…"}
          </span>
        </p>
        {importer?.guide.caveat && <p className="mb-1 text-text-secondary">{importer.guide.caveat}</p>}
        {found?.folderContents && !target && updatable.length > 0 && (
          <p className="mb-1 text-text-secondary">{UPDATE_THERE}</p>
        )}
        {mistake && (
          <p role={row.failure && "alert"} className="mb-1 text-accent-destructive wrap-anywhere">
            {mistake}
          </p>
        )}
        {!mistake && plan.obstacle && (
          <div className="mb-1 flex text-accent-destructive">
            <Refused refusal={plan.obstacle} onStep={(step) => takeStepInRow(row, step) || takeStep(step)} />
          </div>
        )}
        <div className="flex flex-wrap items-center gap-2">
          {kinds.length > 1 || !importer ? (
            <Select
              label={`What “${title}” is`}
              placeholder="What is it?"
              value={row.kind ?? ""}
              options={kinds.map(({ kind, leftOutCount }) => ({
                value: kind,
                label: nameWithPrice(kindOf(kind).name, leftOutCount),
              }))}
              onChange={(kind) => changeRow(row, { kind, isPerFile: false, target: undefined })}
            />
          ) : (
            <span className="text-text-secondary">{kindOf(importer.id).name}</span>
          )}
          {found?.files && importer?.supportsMultipleFiles && isNew && (
            <FilesMode isPerFile={row.isPerFile} onChange={(isPerFile) => changeRow(row, { isPerFile })} />
          )}
          {found && (updatable.length > 0 || companion) && !row.isPerFile && !found.folderContents && (
            <Select
              label={`Where “${title}” goes`}
              placeholder="Where should it go?"
              value={isOpen ? "" : isJoining ? TOGETHER : (target?.guid ?? NEW_SOURCE)}
              options={[
                ...(companion ? [{ value: TOGETHER, label: `Together with “${companion.name}”` }] : []),
                { value: NEW_SOURCE, label: "New source" },
                ...updatable.map((source) => ({ value: source.guid, label: `Update “${source.name}”` })),
              ]}
              onChange={(choice) =>
                changeRow(row, {
                  target: choice === TOGETHER ? undefined : choice === NEW_SOURCE ? null : choice,
                })
              }
            />
          )}
          {found?.folderContents && target && (
            <span className="text-text-secondary">Update “{target.name}”</span>
          )}
          {importer && isNew && !perFileNames && (
            <div className="min-w-40 flex-1">
              <TextInput
                aria-label={`Name of the source for “${title}”`}
                value={name}
                onChange={(event) => changeRow(row, { sourceName: event.target.value })}
              />
            </div>
          )}
        </div>
      </div>
      <IconButton icon={X} label={`Leave out “${title}”`} onClick={() => removeRow(row)} />
    </li>
  );
}
