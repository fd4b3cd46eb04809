/*
 * Lets the user choose a screen or window and answers the capture request with its id and the
 * system audio choice. Polled sources are narrowed by tab and filter to the visible list, from
 * which the selection is derived on each render. Presets from atoms apply until the user makes a
 * choice of their own. The share button, a double click and Enter all end in `share`, which
 * responds at most once.
 */
import { useEffect, useRef, useState } from "react";
import {
  Checkbox,
  Input,
  RadioGroup,
  SearchField,
  Tab,
  TabList,
  TabPanel,
  Tabs,
  Text,
} from "react-aria-components";
import { t } from "../../../i18n/translate.shared.ts";
import type { ScreenSource } from "../../../ipc/contracts/rootWindowContracts.shared.ts";
import {
  screenSharingCoveredWidthAtom,
  screenSharingIncludeSystemAudioAtom,
  screenSharingSourceKindAtom,
} from "../../../state/live/screenSourcePresets.shared.ts";
import { WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED } from "../../../store/actions.shared.ts";
import { dispatch } from "../../../store/store.shared.ts";
import { Button } from "../../kit/Button.tsx";
import { CheckIcon, ScreenIcon, WindowIcon } from "../../kit/icons.tsx";
import { invokeMain } from "../../kit/invokeMain.ts";
import { useAtomValue } from "../../kit/useAtomValue.ts";
import { listenToWindow } from "../../kit/windowEvents.ts";
import { DialogClose, DialogFooter, OverlayDialog } from "../OverlayDialog.tsx";
import { useAudioOutputAvailability } from "./audioOutputs.ts";
import { useInputPause } from "./inputPause.ts";
import { ScreenShareSourceTile } from "./ScreenShareSourceTile.tsx";
import { EmptySourcesNotice, SourceNotice } from "./SourceNotice.tsx";
import { INITIAL_SOURCE_STATE, startScreenSourcePolling } from "./screenSourceFeed.ts";
import {
  findVisibleSources,
  getDisplayName,
  getSourceNoticeKind,
  pickDefaultSource,
  type SourceKind,
} from "./sourceSelection.ts";

/**
 * `kind` serves as both the tab's key and the kind of source to list, so a selected key can be
 * used as a `SourceKind` directly.
 */
const TABS = [
  { kind: "screen", textKey: "screenSharing.entireScreen", Icon: ScreenIcon },
  { kind: "window", textKey: "screenSharing.applicationWindow", Icon: WindowIcon },
] as const;

/** The dialog's width, with its distance from both edges of the window. */
const OUTER_WIDTH_PX = 768;

/** Moves the dialog to the left until a call's own window no longer covers it. It moves by half of its margin. */
function getMarginBesideCall(coveredWidth: number): string {
  // With 300px covered in a 1200px window, the margin is 2 * 300 + 768 - 1200 = 168px, which moves
  // the dialog by 84px. In a 1400px window the middle value is negative, so the margin is 0. In a
  // window narrower than 768px the upper bound is negative, and CSS lets the lower bound of 0 win.
  return `clamp(0px, ${2 * coveredWidth + OUTER_WIDTH_PX}px - 100vw, 100vw - ${OUTER_WIDTH_PX}px)`;
}

/**
 * Polls for sources of one kind. What `startScreenSourcePolling` returns is the effect's cleanup,
 * so React calls it before a new kind or attempt starts polling again, and on unmount.
 */
function useScreenSources(kind: SourceKind) {
  const [state, setState] = useState(INITIAL_SOURCE_STATE);
  const [attempt, setAttempt] = useState(0);
  // A ref, so that successive polling runs share the same map across tab changes and retries.
  const cache = useRef(new Map<SourceKind, readonly ScreenSource[]>());
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new attempt starts again
  useEffect(() => {
    const list = (listed: SourceKind) => invokeMain("screen-share/list-sources", listed);
    return startScreenSourcePolling({ kind, list, cache: cache.current, update: setState });
  }, [kind, attempt]);
  // The count has no meaning of its own; raising it reruns the effect for an unchanged kind.
  return { state, retry: () => setAttempt((count) => count + 1) };
}

/** Lets the user pick the screen or window that a hosted page has asked to capture. */
export function ScreenSharingDialog() {
  const preferredKind = useAtomValue(screenSharingSourceKindAtom);
  const coveredWidth = useAtomValue(screenSharingCoveredWidthAtom);
  const prefersSystemAudio = useAtomValue(screenSharingIncludeSystemAudioAtom);
  // This and the other optional choices stay undefined until the user acts, which keeps "not
  // chosen" apart from a chosen value.
  const [chosenKind, setChosenKind] = useState<SourceKind>();
  const [chosenId, setChosenId] = useState<string>();
  const [filter, setFilter] = useState("");
  const [wantsSystemAudio, setWantsSystemAudio] = useState<boolean>();
  const hasShared = useRef(false);

  const kind = chosenKind ?? preferredKind;
  const { state, retry } = useScreenSources(kind);
  const hasAudioOutput = useAudioOutputAvailability();
  // `??` lets the user's explicit false win over a preset of true. Without support or an audio
  // output the result is false, but the choice is kept and counts again once both are present.
  const includeSystemAudio =
    state.supportsSystemAudio && hasAudioOutput && (wantsSystemAudio ?? prefersSystemAudio);

  const noticeKind = getSourceNoticeKind(state, kind);
  const visible = findVisibleSources(state.sources, kind, filter);
  // A chosen source that is filtered out or gone gives undefined, which disables sharing; the
  // default does not silently take its place.
  const selected =
    chosenId === undefined ? pickDefaultSource(visible, kind) : visible.find(({ id }) => id === chosenId);
  // Without the filter: a source that is preselected because the user types there is the user's own choice.
  const preselected = pickDefaultSource(findVisibleSources(state.sources, kind, ""), kind);
  useInputPause(chosenId === undefined && noticeKind === undefined && preselected !== undefined);

  function share(source: ScreenSource | undefined): void {
    // While a notice replaces the list, a source may still be selected, so it is checked here as
    // well as on the button.
    if (!source || noticeKind || hasShared.current) return;
    hasShared.current = true;
    dispatch({
      type: WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED,
      payload: { sourceId: source.id, includeSystemAudio },
    });
  }

  // Recreated on each render. The effect below has no dependency list, so it registers the newest
  // function, which sees the current selection and audio choice.
  function shareOnEnter(event: KeyboardEvent): void {
    const target = event.target as HTMLElement;
    // Radio buttons and checkboxes are inputs too, so they are singled out here to let Enter share
    // from them. In the filter field or on an ordinary button, Enter keeps its own meaning.
    const isChoice = target.matches("[role=tab], [type=radio], [type=checkbox]");
    const hasOwnEnter = !isChoice && target.matches("button, input");
    // A repeated key is still held from before: the user may have pressed it on the page's own share button.
    if (event.key !== "Enter" || event.repeat || event.isComposing || hasOwnEnter) return;
    event.preventDefault();
    share(selected);
  }

  // Captured, because React Aria handles Enter on a radio button without doing anything.
  useEffect(() => listenToWindow("keydown", shareOnEnter, { capture: true }));

  // The chosen id and the filter belong to the old tab. If the id were kept, it would match
  // nothing in the new list and block the default selection.
  function changeTab(next: SourceKind): void {
    setChosenKind(next);
    setChosenId(undefined);
    setFilter("");
  }

  // Returns to the default selection, since an old id might be missing from the new list.
  function tryAgain(): void {
    setChosenId(undefined);
    retry();
  }

  // The radio group gets null when nothing is selected, which keeps it controlled; undefined would
  // let it hold a selection of its own.
  return (
    <OverlayDialog
      dialog="screen-sharing"
      title={t("screenSharing.title")}
      style={{ marginRight: getMarginBesideCall(coveredWidth) }}
    >
      <Tabs
        className="source-tabs"
        selectedKey={kind}
        onSelectionChange={(next) => changeTab(next as SourceKind)}
      >
        <div className="source-bar">
          <TabList className="source-tab-list" aria-label={t("screenSharing.title")}>
            {TABS.map(({ kind: id, textKey, Icon }) => (
              <Tab key={id} id={id} className="source-tab">
                <Icon />
                {t(textKey)}
              </Tab>
            ))}
          </TabList>
          {kind === "window" && !noticeKind && (
            <SearchField
              className="source-filter"
              aria-label={t("screenSharing.filterWindows")}
              value={filter}
              onChange={setFilter}
            >
              <Input placeholder={t("screenSharing.filterWindows")} />
            </SearchField>
          )}
        </div>
        <TabPanel id={kind} className="source-panel">
          {noticeKind && <SourceNotice kind={noticeKind} onRetry={tryAgain} />}
          {!noticeKind && visible.length === 0 && (
            <EmptySourcesNotice kind={kind} filter={filter} onClearFilter={() => setFilter("")} />
          )}
          {!noticeKind && visible.length > 0 && (
            <RadioGroup
              className="sources"
              aria-label={t(TABS.find((tab) => tab.kind === kind)!.textKey)}
              value={selected?.id ?? null}
              onChange={setChosenId}
            >
              {visible.map((source) => (
                <ScreenShareSourceTile key={source.id} source={source} onShare={share} />
              ))}
            </RadioGroup>
          )}
        </TabPanel>
      </Tabs>
      <DialogFooter>
        {state.supportsSystemAudio && (
          <SystemAudioToggle
            kind={kind}
            hasAudioOutput={hasAudioOutput}
            isSelected={includeSystemAudio}
            onChange={setWantsSystemAudio}
          />
        )}
        <DialogClose variant="secondary">{t("screenSharing.cancel")}</DialogClose>
        <Button
          disabled={!selected || noticeKind !== undefined}
          aria-label={selected && t("screenSharing.shareNamed", { name: getDisplayName(selected) })}
          onClick={() => share(selected)}
        >
          {t("screenSharing.share")}
        </Button>
      </DialogFooter>
    </OverlayDialog>
  );
}

interface SystemAudioToggleProps {
  readonly kind: SourceKind;
  readonly hasAudioOutput: boolean;
  readonly isSelected: boolean;
  readonly onChange: (isSelected: boolean) => void;
}

/**
 * Without an audio output the checkbox is disabled and its hint gives the reason; otherwise the
 * hint depends on the kind of source.
 */
function SystemAudioToggle({ kind, hasAudioOutput, ...choice }: SystemAudioToggleProps) {
  const hintKey =
    kind === "window" ? "screenSharing.shareSystemAudioHintWindow" : "screenSharing.shareSystemAudioHint";
  return (
    <Checkbox {...choice} className="system-audio" isDisabled={!hasAudioOutput}>
      <span className="checkbox">
        <CheckIcon />
      </span>
      <span>
        {t("screenSharing.shareSystemAudio")}
        <Text slot="description" className="quiet">
          {t(hasAudioOutput ? hintKey : "screenSharing.shareSystemAudioNoOutput")}
        </Text>
      </span>
    </Checkbox>
  );
}
