import { type ComponentType, useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { byId } from "../../shared/design/lookup.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { objectView } from "../../shared/planning/object-view.ts";
import { STAGE_LABEL } from "../../shared/planning/stages.ts";
import { takeOver } from "../kit/items.ts";
import { Page } from "../kit/page.tsx";
import { useObjectsInput } from "../library/objects.ts";
import { openedLast } from "../library/prefs.ts";
import { useMotionLibrary } from "../moves/motion-library.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { AnimationsStep } from "./animations-step.tsx";
import { BriefSection } from "./brief.tsx";
import { DetailsSection, MechanicsSection } from "./details.tsx";
import { EdgesStep } from "./edges-step.tsx";
import { SectionContext } from "./frames.tsx";
import styles from "./object-page.module.css";
import { SheetStep, SpriteStep, type StepProps } from "./picture-steps.tsx";
import { pageSteps, type SectionId, type StepId, sectionOf, stageOfSection } from "./steps.ts";
import { TopBar } from "./top-bar.tsx";

const STEPS: Readonly<Record<StepId, ComponentType<StepProps>>> = {
  sheet: SheetStep,
  concept: SpriteStep,
  autotile: EdgesStep,
  animations: AnimationsStep,
};

/** One object: described, drawn, animated and tuned, from top to bottom. */
export function ObjectPage({ id = "" }: { id?: string }) {
  const object = useBlueprintState(({ project }) => byId(project.design.board).get(id));
  return object ? <OneObject object={object} /> : null; // the state leaves it in a moment
}

function OneObject({ object }: { object: BoardNode }) {
  const { id: gameId, select, getState, setState } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const visit = useBlueprintState(({ place }) => place.visit);
  const playing = useBlueprintState((state) => state.playing);
  const input = useObjectsInput();
  const moves = useMotionLibrary();
  // biome-ignore lint/correctness/useExhaustiveDependencies: an animation can't be made while its own move is out of reach
  const view = useMemo(() => objectView(design, object, input), [design, object, input, moves]);
  const steps = pageSteps(view, object);
  const column = useRef<HTMLDivElement>(null);
  const { id, name } = object;

  const routeOf = () => {
    const { route } = getState().place;
    return route.view === "object" && route.id === id ? route : undefined;
  };
  const [isFresh] = useState(() => routeOf()?.fresh === true);
  const [active, setActive] = useState<SectionId | null>(() => sectionOf(routeOf()?.part, steps));
  const [showsSummary, setShowsSummary] = useState(false);

  function goToSection(section: SectionId | null): void {
    setActive(section);
    if (section === "details") setShowsSummary(true);
    requestAnimationFrame(() => {
      const target = section && column.current?.querySelector(`[data-section="${section}"]`);
      if (target) target.scrollIntoView({ block: "start", behavior: "smooth" });
    });
  }

  // Every time that the user goes somewhere, also to where they have been sent before.
  const land = useEffectEvent(() => {
    const route = routeOf();
    if (!route) return;
    if (!route.part) column.current?.scrollTo({ top: 0 });
    else if (!route.fresh) goToSection(sectionOf(route.part, steps));
    if (!route.fresh) return;
    // It is new only once. Nobody goes anywhere by that, and nothing takes the focus from the name.
    const { fresh: _, ...known } = route;
    setState(({ place }) => ({ place: { ...place, route: known } }));
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each visit lands anew
  useEffect(() => land(), [visit]);

  useEffect(() => void openedLast.set(gameId, id), [gameId, id]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each visit lands anew, also one from the game
  useEffect(() => {
    if (!isFresh && !playing) takeOver(column.current);
  }, [visit, isFresh, playing]);

  const stage = stageOfSection(active);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever goes somewhere, also to this page, has selected nothing
  useEffect(() => {
    const label = stage ? `${name} · ${STAGE_LABEL[stage]}` : name;
    select([{ kind: "node", id, label, ...(stage && { part: stage }) }]);
  }, [select, id, name, stage, visit]);

  return (
    <Page className={styles.page}>
      <TopBar
        object={object}
        view={view}
        input={input}
        onSelect={(wanted) => goToSection(sectionOf(wanted, steps))}
        onSummary={() => goToSection("details")}
      />
      <div ref={column} tabIndex={-1} className={styles.scroll}>
        <div className={styles.column}>
          <SectionContext value={{ active, onEnter: setActive }}>
            <BriefSection object={object} isFresh={isFresh} hasSheet={view.stages.includes("sheet")} />
            {steps.map((step, at) => {
              const Step = STEPS[step.section];
              return <Step key={step.section} n={at + 1} step={step} object={object} view={view} />;
            })}
            <MechanicsSection object={object} isPlayer={view.role === "player"} />
            <DetailsSection object={object} view={view} showsSummary={showsSummary} onSummary={setShowsSummary} />
          </SectionContext>
        </div>
      </div>
    </Page>
  );
}
