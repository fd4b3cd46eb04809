/*
 * Builds the section of clip controls: one opens the clip recorder, and the others switch a named
 * misbehaviour on or off, so that a clip's failure paths can be tried by hand.
 */
import { openClipRecorder } from "../clips/clipRecorder.ts";
import { type Misbehaviour, toggleMisbehaviour } from "../clips/misbehaviour.ts";
import type { Control, Section } from "./controls.ts";

const toggle = (id: Misbehaviour, label: string, expected: string): Control => ({
  id,
  label,
  expected,
  // A returned string becomes the control's result.
  run: () => (toggleMisbehaviour(id) ? "On" : "Off"),
});

export const CLIP_SECTION: Section = {
  title: "Clips",
  controls: [
    {
      id: "record-clip",
      label: "Record a clip",
      expected: "Also in the application's menu and in the tray",
      run: openClipRecorder,
    },
    toggle("ignore-stop", "Ignore Stop", "The floating Stop ends the capture after 8 seconds"),
    toggle("save-for-ever", "Never finish saving", "The floating controls go after 10 minutes"),
    toggle("fail-upload", "Fail to upload", "The clip waits in the page, and on disk"),
  ],
};
