/*
 * Tests the list of windows and screens offered for capture, with `desktopCapturer.getSources`
 * mocked in each test. Together they fix when thumbnails are made, how simultaneous and hanging OS
 * calls are handled, how screens are named and sorted, and what is reported on macOS when no
 * screen is listed.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { type DesktopCapturerSource, desktopCapturer, nativeImage, type SourcesOptions } from "electron";
import { encodePng } from "../../../runtime/shell/images/png.ts";
import { powerControls } from "../../../runtime/shell/system/power.ts";
import { preferenceControls } from "../../../runtime/shell/system/systemPreferences.ts";
import { displayControls } from "../../../runtime/shell/windows/displays.ts";
import { setUpTranslator } from "../../i18n/translate.shared.ts";
import { CaptureSources } from "./captureSources.ts";

await setUpTranslator();

const PICTURE = nativeImage.createFromBuffer(
  encodePng({ width: 1, height: 1, pixels: new Uint8Array([1, 2, 3, 255]) }),
);

const source = (id: string, name = id, display_id = ""): DesktopCapturerSource => ({
  id,
  name,
  display_id,
  thumbnail: nativeImage.createEmpty(),
  appIcon: null as never,
});

/** Lists `found` with a picture for each source, if one was asked for. */
function mockCapturer(t: TestContext, found: DesktopCapturerSource[]) {
  // `found` is read at each call, so a test can change the array between listings. A width of 0
  // counts as asking for no pictures.
  return t.mock.method(desktopCapturer, "getSources", async ({ thumbnailSize }: SourcesOptions) =>
    found.map((each) => ({ ...each, thumbnail: thumbnailSize!.width > 0 ? PICTURE : each.thumbnail })),
  );
}

test("makes previews only for a new picker and when there is a new source", async (t) => {
  const found = [source("window:2:0", "Window 10"), source("window:1:0", "Window 2")];
  const getSources = mockCapturer(t, found);
  const sources = new CaptureSources();
  async function readPreviews(): Promise<string> {
    getSources.mock.resetCalls();
    const { sources: listed } = await sources.listSourcesWithPreviews("window");
    const previews = listed.map(({ name, thumbnailDataURL }) => (thumbnailDataURL ? `${name}*` : name));
    // A star marks a row with a preview, and the number counts the `getSources` calls of this
    // listing alone.
    return `${previews.join()} in ${getSources.mock.callCount()}`;
  }
  // Sorted by the number within the name: as plain text, "Window 10" would come before "Window 2".
  assert.equal(await readPreviews(), "Window 2*,Window 10* in 1");
  assert.equal(await readPreviews(), "Window 2,Window 10 in 1");
  found.push(source("window:3:0", "Window 3"));
  // The new window costs a second call, and then every row gets a picture, not just the new one.
  assert.equal(await readPreviews(), "Window 2*,Window 3*,Window 10* in 2");
  // Removes "Window 10", which is first in `found` though last in the sorted list.
  const [minimized] = found.splice(0, 1);
  assert.equal(await readPreviews(), "Window 2,Window 3 in 1");
  found.push(minimized!);
  assert.equal(await readPreviews(), "Window 2*,Window 3*,Window 10* in 2", "the picker has forgotten it");
  found.splice(0, 2);
  // Losing sources gives no reason for new previews; the reset below does.
  assert.equal(await readPreviews(), "Window 10 in 1");
  sources.resetScreenShareThumbnailCadence();
  assert.equal(await readPreviews(), "Window 10* in 1");
});

test("makes previews for a new picker though the last one's listing ends after it has opened", async (t) => {
  mockCapturer(t, [source("window:1:0")]);
  const sources = new CaptureSources();
  const last = sources.listSourcesWithPreviews("window");
  // The first listing is still running here. If its end marked the window as already seen, the
  // next listing would come without a preview.
  sources.resetScreenShareThumbnailCadence();
  await last;
  assert.notEqual((await sources.listSourcesWithPreviews("window")).sources[0]!.thumbnailDataURL, "");
});

test("asks the OS once at a time, and does not wait longer than 15 s for it", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const answers: PromiseWithResolvers<DesktopCapturerSource[]>[] = [];
  t.mock.method(desktopCapturer, "getSources", () => {
    const answer = Promise.withResolvers<DesktopCapturerSource[]>();
    answers.push(answer);
    return answer.promise;
  });
  const sources = new CaptureSources();
  const first = sources.listSourcesWithPreviews("window");
  const joined = sources.listSourcesWithPreviews("window");
  const screens = sources.listSourcesWithPreviews("screen");
  await settle();
  // The second window request and the screen request have caused no OS call of their own.
  assert.equal(answers.length, 1);
  t.mock.timers.tick(15_000);
  await assert.rejects(first, /^Error: Window enumeration timed out$/);
  await assert.rejects(joined);
  // Its time ran out although its own OS call never began.
  await assert.rejects(screens, /^Error: Screen enumeration timed out$/);

  const found = sources.findAll();
  await settle();
  // The hanging call still holds up `findAll()`, which goes ahead on its own after 2 s.
  assert.equal(answers.length, 1);
  t.mock.timers.tick(2000);
  await settle();
  answers[1]!.resolve([source("window:1:0")]);
  assert.equal((await found).length, 1, "a picked source is found though a listing hangs");

  // Rejecting the first call at last lets a third one start, so a failure does not block those
  // waiting behind it.
  answers[0]!.reject(new Error("late"));
  await settle();
  assert.equal(answers.length, 3, "the next listing follows a failure too");
});

test("names screens after their displays, the primary one first", async (t) => {
  const first = displayControls.list()[0]!.id;
  displayControls.change(first, { label: "Zenith", scaleFactor: 2 });
  const others = [{ label: "Monitor" }, { label: "Monitor" }, { label: "" }, { internal: true }];
  const ids = [first, ...others.map((display) => displayControls.add(display).id)];
  t.after(() => {
    for (const id of ids.slice(1)) displayControls.remove(id);
  });
  mockCapturer(t, [
    source("screen:9:0", "Unknown"),
    ...ids.map((id) => source(`screen:${id}:0`, "", `${id}`)),
  ]);
  const { sources, screenAvailability } = await new CaptureSources().listSourcesWithPreviews("screen");
  // The primary display leads in spite of its name, and the rest are sorted. Equal labels get a
  // number, an empty one becomes "Display 1", and a source without a matching display keeps its
  // own name.
  const names = ["Zenith", "Built-in Display", "Display 1", "Monitor (1)", "Monitor (2)", "Unknown"];
  assert.deepEqual([screenAvailability, sources.map(({ name }) => name)], ["available", names]);
  assert.deepEqual(sources[0]!.display, {
    label: "Zenith",
    width: 3840,
    height: 2160,
    scaleFactor: 2,
    isPrimary: true,
    isInternal: false,
  });
});

test("says why macOS lists no screens", async (t) => {
  t.mock.property(process, "platform", "darwin");
  t.mock.method(process, "getSystemVersion", () => "15.0");
  const getSources = mockCapturer(t, []);
  // A new instance each time, so that no earlier listing affects the answer.
  const list = async () => {
    const { hasScreenAccess, screenAvailability } = await new CaptureSources().listSourcesWithPreviews(
      "screen",
    );
    return [hasScreenAccess, screenAvailability];
  };
  assert.deepEqual(await list(), [true, "unavailable"]);
  powerControls.setIdleState("locked");
  assert.deepEqual(await list(), [true, "session-locked"]);
  powerControls.setIdleState("active");
  getSources.mock.mockImplementation(() => Promise.reject(new Error("Failed to get sources.")));
  // With access granted, the error reaches the caller. Once access is denied, the same mock leads
  // to a normal answer that says so.
  await assert.rejects(list);
  preferenceControls.setMediaAccess("screen", "denied");
  assert.deepEqual(await list(), [false, "unavailable"]);
});
