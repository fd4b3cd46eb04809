/*
 * Holds the invented mail, chat rooms and documents of the sample workspaces, and declares the
 * shapes in which workspace contents reach a page. getSampleContents looks a label up in SAMPLES,
 * falls back to createFirstContents when there is none, and then puts the asking member into `me`.
 * The samples are built once, when the module loads, and handed out by reference, so callers in
 * one process share their mails and rooms. WorkspaceContents adds meetings, clips and callers,
 * which getSampleContents does not fill in.
 */
import { DEVELOPMENT_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import type { Clip } from "./clips/clips.ts";

/**
 * `from` and `time` are finished display texts. The samples mix "9:42", "Yesterday" and "Mon" in
 * `time`, so it can be neither parsed nor sorted, and the order of the inbox array has to carry
 * the order of arrival.
 */
export interface Mail {
  readonly id: string;
  readonly from: string;
  readonly subject: string;
  readonly time: string;
  /**
   * A mail without this flag counts as read, which is why the samples set it to true or leave it
   * out. Unlike the other fields it is writable, so a mail can be marked in place.
   */
  unread?: boolean;
  /** Paragraphs. "[label](url)" is a link, here and in documents. */
  readonly text: readonly string[];
}

/**
 * The `id` is also the last segment of a link to the room: the welcome mail points to
 * "/chats/general" and so relies on a room with the id "general".
 */
export interface Room {
  readonly id: string;
  readonly name: string;
  readonly topic: string;
  /**
   * A number, not a flag as in Mail, and writable. It is entered by hand and not derived from
   * `messages`: the first room of `larkspur` has five messages and says 2, so keep it within the
   * number of messages.
   */
  unread: number;
  /**
   * The samples list the oldest message first, for example from 9:02 down to 9:45. The list may be
   * empty, as in a newly created workspace. It is read-only in the types, so adding a message
   * means building a new room object.
   */
  readonly messages: readonly { readonly from: string; readonly time: string; readonly text: string }[];
}

/**
 * Mails and other documents link here by `id`, as in "/documents/harbour-plan". The id is repeated
 * by hand inside those texts, and the type checker does not notice when one of them no longer
 * matches.
 */
export interface SharedDocument {
  readonly id: string;
  readonly title: string;
  readonly by: string;
  /**
   * The whole phrase with its verb, such as "Edited yesterday" or "Created today", so a page needs
   * no prefix of its own. It is fixed text and does not age with the clock.
   */
  readonly edited: string;
  /** Paragraphs. "# " starts a heading and "- " a list item. */
  readonly text: readonly string[];
}

/** A meeting that the desktop application can transcribe. */
export interface TranscribedMeeting {
  readonly hash: string;
  readonly name: string;
  readonly status: "SCHEDULED" | "DELAYED" | "LIVE" | "ENDED";
  /** The newest lines. */
  readonly lines: readonly { readonly speaker: string; readonly text: string }[];
}

/** The video itself is at "/api/v1/web/clips/<id>". */
export type SavedClip = Pick<Clip, "id" | "by" | "recordedAt" | "durationMs">;

/** The contents of a workspace, as one member sees them. */
export interface WorkspaceContents extends SampleContents {
  readonly meetings: readonly TranscribedMeeting[];
  /** The newest is first. */
  readonly clips: readonly SavedClip[];
  /** Who called in which meeting. */
  readonly callers: Readonly<Record<string, string>>;
}

/**
 * The part of the contents that can be written down in advance. A required field added here must
 * also be given in each of the three samples and in createFirstContents, and WorkspaceContents
 * inherits it.
 */
export interface SampleContents {
  /**
   * Belongs to the workspace and not just to the person: the same name is a design lead in one
   * sample and a guest in another. `about` may be empty.
   */
  readonly me: { readonly name: string; readonly role: string; readonly about: string };
  readonly inbox: readonly Mail[];
  readonly rooms: readonly Room[];
  readonly documents: readonly SharedDocument[];
}

/** The data that the server embeds in the page as JSON. */
export interface WorkspacePage {
  readonly label: string;
  readonly name: string;
  readonly userHash: string;
  /**
   * The one writable field of the page data, so the contents can be replaced as a whole while the
   * workspace and the user stay the same.
   */
  contents: WorkspaceContents;
  readonly otherWorkspaces: readonly {
    readonly label: string;
    readonly name: string;
    readonly url: string;
  }[];
}

/**
 * Serves both as the author of messages and documents in the samples and as the name that
 * getSampleContents compares with. The comparison is exact, so a different spelling in the user
 * data would replace the written profiles below with the plain "Member" one.
 */
const ME = "Mara Lindqvist";

/**
 * Mails and documents here link to each other by path, which stays within the workspace. The
 * project plan also links to a document in `tidewater`, and that needs an absolute address built
 * from DEVELOPMENT_ROOT. The two links to outside pages are counted in service.test.ts, which
 * expects exactly two different ones across the samples, so adding a third means changing that
 * test too.
 */
const larkspur: SampleContents = {
  me: { name: ME, role: "Design lead", about: "Type, grids and the occasional lamp." },
  inbox: [
    {
      id: "harbour-museum",
      from: "Tomás Ferreira",
      subject: "Harbour Museum: they chose the second direction",
      time: "9:42",
      unread: true,
      text: [
        "Hi Mara,",
        "The board met last night and it is unanimous: direction two, the one with the tide lines. They loved that the signs change with the season.",
        "They would like to see the wayfinding on real walls before the end of the month. I put the open questions into the [project plan](/documents/harbour-plan).",
        "Shall we take the team out for lunch on Friday?",
        "Tomás",
      ],
    },
    {
      id: "paper-samples",
      from: "Ines Okafor",
      subject: "Paper samples have arrived",
      time: "8:15",
      unread: true,
      text: [
        "Morning! The samples are on the long table. The uncoated one takes the violet beautifully, the recycled one turns it a little grey.",
        "The mill has a [short guide to ink on uncoated paper](https://www.example.org/uncoated-paper) that is worth five minutes.",
        "Ines",
      ],
    },
    {
      id: "open-studio",
      from: "Jonah Weiss",
      subject: "Open studio evening: who brings what?",
      time: "Yesterday",
      unread: true,
      text: [
        "Forty people said yes. I have the projector and the long extension leads.",
        "Still missing: glasses, something to sit on, and somebody who can make the old press work without losing a finger.",
        "Jonah",
      ],
    },
    {
      id: "portfolio-review",
      from: "Priya Raman",
      subject: "Notes from the portfolio review",
      time: "Yesterday",
      text: [
        "Short version: fewer projects, longer stories. People remember why we did something, not how many screens it had.",
        "I wrote it up in [Telling a project](/documents/telling-a-project), please scribble all over it.",
        "Priya",
      ],
    },
    {
      id: "summer-hours",
      from: "Ines Okafor",
      subject: "Summer hours start on Monday",
      time: "Mon",
      text: [
        "From Monday on the studio closes at two on Fridays. Plants will be watered by whoever loses at table tennis.",
      ],
    },
  ],
  rooms: [
    {
      id: "harbour-museum",
      name: "Harbour Museum",
      topic: "Identity and wayfinding, opening in autumn",
      unread: 2,
      messages: [
        {
          from: "Priya Raman",
          time: "9:02",
          text: "The tide table data is in. One line for every week of the year, it looks like a woven cloth.",
        },
        { from: ME, time: "9:05", text: "That is lovely. Can the high tides be a touch heavier?" },
        { from: "Priya Raman", time: "9:11", text: "Already on it." },
        { from: "Tomás Ferreira", time: "9:44", text: "They said yes! Direction two!" },
        { from: "Jonah Weiss", time: "9:45", text: "I will get cake." },
      ],
    },
    {
      id: "studio",
      name: "Studio",
      topic: "Everything that is not a project",
      unread: 0,
      messages: [
        {
          from: "Ines Okafor",
          time: "8:20",
          text: "Whoever left the window open: we now have a pigeon. Her name is Baseline.",
        },
        { from: "Jonah Weiss", time: "8:31", text: "She has better spacing than I do." },
      ],
    },
    {
      id: "type-club",
      name: "Type club",
      topic: "Thursdays at five, bring a letter",
      unread: 0,
      messages: [
        {
          from: "Priya Raman",
          time: "Tue",
          text: "This week: the lower-case g, a love story in two storeys.",
        },
      ],
    },
  ],
  documents: [
    {
      id: "harbour-plan",
      title: "Harbour Museum: project plan",
      by: "Tomás Ferreira",
      edited: "Edited 20 minutes ago",
      text: [
        "The museum opens its new wing in autumn. Visitors arrive by ferry, so the first sign they read stands on a pier and has to survive salt, sun and gulls.",
        "# What we decided",
        "- One line for every tide of the year, heavier at high water",
        "- Two weights of one typeface, nothing smaller than a thumb",
        "- Signs that can be turned by hand when the season changes",
        "# What is still open",
        "- Who paints the pier, and when the weather lets them",
        `- Whether the tide data of [Tidewater Research](https://tidewater.${DEVELOPMENT_ROOT}/documents/tide-gauge) may be printed`,
        "The harbour office explains its [rules for signs near the water](https://www.example.org/harbour-signs).",
      ],
    },
    {
      id: "telling-a-project",
      title: "Telling a project",
      by: "Priya Raman",
      edited: "Edited yesterday",
      text: [
        "A good story about a project begins with the person who needed it.",
        "# Three questions",
        "- What could they not do before?",
        "- What did we leave out, and why?",
        "- What surprised us?",
        "The [project plan of the Harbour Museum](/documents/harbour-plan) is a good one to practise on.",
      ],
    },
    {
      id: "colour-notes",
      title: "Notes on violet",
      by: ME,
      edited: "Edited on Monday",
      text: [
        "Violet is the colour that screens and paper agree on least. These are the mixes that held up on both.",
        "# On paper",
        "- Two parts blue, one part rubine, on uncoated stock",
        "# On screens",
        "- A little lighter in the dark, or it disappears",
      ],
    },
    {
      id: "studio-handbook",
      title: "Studio handbook",
      by: "Ines Okafor",
      edited: "Edited last week",
      text: [
        "Where things are, who knows how they work, and what to do about the pigeon.",
        "# First day",
        "- Your key opens the front door and the bicycle cellar",
        "- Lunch is at half past twelve, whoever is there cooks",
      ],
    },
  ],
};

/**
 * The document "tide-gauge" is the target of two links: one from the first mail here and one from
 * the project plan in `larkspur`. Changing its id means changing both texts.
 */
const tidewater: SampleContents = {
  me: { name: ME, role: "Guest, data graphics", about: "Here for the tide lines." },
  inbox: [
    {
      id: "gauge-calibration",
      from: "Dr. Noor Haddad",
      subject: "Gauge 7 is back, and it was right all along",
      time: "10:08",
      unread: true,
      text: [
        "Good news: the calibration shows that gauge 7 was never off. The two centimetres are real.",
        "That means last winter's curve stands as it is. The details are in [Tide gauge network](/documents/tide-gauge).",
        "Noor",
      ],
    },
    {
      id: "boat-day",
      from: "Emil Sørensen",
      subject: "Boat day on Thursday, weather permitting",
      time: "Yesterday",
      text: [
        "We leave at six from the north pier. Bring something warm, something dry and something sweet.",
        "Emil",
      ],
    },
  ],
  rooms: [
    {
      id: "field-work",
      name: "Field work",
      topic: "Boats, buoys and batteries",
      unread: 0,
      messages: [
        {
          from: "Emil Sørensen",
          time: "7:50",
          text: "Buoy 3 sends again. A seal had been sitting on the antenna.",
        },
        { from: "Dr. Noor Haddad", time: "7:58", text: "Please put the seal into the acknowledgements." },
      ],
    },
    {
      id: "models",
      name: "Models",
      topic: "What the water will do next",
      unread: 0,
      messages: [
        {
          from: "Lena Marsh",
          time: "Mon",
          text: "The new run agrees with the gauges to within a hand's width.",
        },
      ],
    },
  ],
  documents: [
    {
      id: "tide-gauge",
      title: "Tide gauge network",
      by: "Dr. Noor Haddad",
      edited: "Edited this morning",
      text: [
        "Eleven gauges measure the water level every ten minutes. The oldest one has done so since 1931.",
        "# Using the data",
        "- Levels are metres above the harbour's zero",
        "- Name the gauge and the year when you publish",
      ],
    },
    {
      id: "season-report",
      title: "Winter season report",
      by: "Lena Marsh",
      edited: "Edited last week",
      text: [
        "Three storms, one record, no lost instruments.",
        "# Highlights",
        "- The highest tide in forty years, on a Sunday",
      ],
    },
  ],
};

/**
 * The smallest sample, with one mail, one room and one document, and nothing unread. The mail and
 * the document share the id "autumn-menu", which is no clash, because an id needs to be unique
 * only within its own list.
 */
const emberoak: SampleContents = {
  me: { name: ME, role: "Friend of the house", about: "Draws the menus." },
  inbox: [
    {
      id: "autumn-menu",
      from: "Rosa Bianchi",
      subject: "The autumn menu needs your pen",
      time: "Yesterday",
      text: [
        "Squash, smoked butter, the pears from my aunt. Could it look like a walk in the woods?",
        "The dishes are in [Autumn menu](/documents/autumn-menu).",
        "Rosa",
      ],
    },
  ],
  rooms: [
    {
      id: "kitchen",
      name: "Kitchen",
      topic: "Loud, fast and kind",
      unread: 0,
      messages: [
        { from: "Kofi Mensah", time: "Sun", text: "The oven is at temperature. It has been for nine years." },
      ],
    },
  ],
  documents: [
    {
      id: "autumn-menu",
      title: "Autumn menu",
      by: "Rosa Bianchi",
      edited: "Edited yesterday",
      text: [
        "Everything is cooked over the fire or next to it.",
        "# To begin",
        "- Squash with smoked butter and sage",
        "- Bread from yesterday, better today",
        "# To end",
        "- Pears, embers, cream",
      ],
    },
  ],
};

/**
 * The shorthand properties turn the constants' names into the labels, so renaming a constant also
 * changes which workspace gets its contents. A Map has no inherited keys: a label such as
 * "constructor" finds nothing here, while a plain object would return a built-in function.
 */
const SAMPLES: ReadonlyMap<string, SampleContents> = new Map(
  Object.entries({ larkspur, tidewater, emberoak }),
);

/**
 * Builds new objects on each call, so a change to one result does not show up in the next, unlike
 * with the shared samples. The name goes into the subject and the topic: "Studio" gives "Welcome
 * to Studio" and "Everyone at Studio".
 */
const createFirstContents = (name: string): SampleContents => ({
  me: { name: ME, role: "Member", about: "" },
  inbox: [
    {
      id: "welcome",
      from: "Palvix",
      subject: `Welcome to ${name}`,
      time: "Today",
      unread: true,
      text: ["Your workspace is ready. Say hello in [General](/chats/general)."],
    },
  ],
  rooms: [{ id: "general", name: "General", topic: `Everyone at ${name}`, unread: 0, messages: [] }],
  documents: [
    {
      id: "first-steps",
      title: "First steps",
      by: "Palvix",
      edited: "Created today",
      text: ["- Fill in [your profile](/settings)", "- Start a [meeting](/meetings)"],
    },
  ],
});

/** Returns what a member sees in a workspace. One without sample content looks newly created. */
export function getSampleContents(
  { label, name }: { readonly label: string; readonly name: string },
  memberName: string,
): SampleContents {
  // The label must match exactly, including case: "larkspur" finds its sample, while "Larkspur"
  // would get the contents of a new workspace.
  const contents = SAMPLES.get(label) ?? createFirstContents(name);
  // The spread copies just the top level. `me` is replaced, but the inbox, rooms and documents are
  // the same arrays that other callers receive, so code that changes an unread mark for one member
  // has to clone them first.
  return memberName === ME ? contents : { ...contents, me: { name: memberName, role: "Member", about: "" } };
}
