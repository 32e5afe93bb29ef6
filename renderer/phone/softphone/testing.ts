/**
 * Twilio's side of the voice client: the page registers here, calls, and is called. The other party is a second connection
 * within the same page, so that a call connects as it does in earnest.
 */
import type { Page, WebSocketRoute } from "playwright-core";

interface Message {
  type: string;
  payload: { callsid?: string; sdp?: string; twilio?: { params?: string } };
}

export interface FakeExchange {
  /** With what the page called, the newest last. */
  placed: Record<string, string>[];
  /** What becomes of calls that the page places. */
  answers: boolean;
  /** Somebody calls, and may have hung up again by the time the page hears of it. */
  dial(from: string, how?: { isGone: boolean }): Promise<void>;
  /** The other party of the last call hangs up. */
  hangUp(): void;
  /** The last one to call does so before anybody has answered. */
  giveUp(): void;
  cutOff(): Promise<void>;
}

/** Loads the page anew. */
export async function fakeExchange(page: Page): Promise<FakeExchange> {
  let socket: WebSocketRoute | undefined;
  let last = "";
  let count = 0;
  const newSid = () => {
    last = `CA${String(++count).padStart(32, "0")}`;
    return last;
  };
  const send = (type: string, payload: object = {}) =>
    socket?.send(JSON.stringify({ type, payload, version: "1.6" }));
  const exchange: FakeExchange = {
    placed: [],
    answers: true,
    async dial(from, how) {
      const callsid = newSid();
      const sdp = await page.evaluate(`otherParty("${callsid}")`);
      send("invite", { callsid, sdp, parameters: { From: from, CallSid: callsid } });
      if (how?.isGone) send("cancel", { callsid });
    },
    hangUp: () => void send("hangup", { callsid: last }),
    giveUp: () => void send("cancel", { callsid: last }),
    cutOff: async () => void (await socket?.close()),
  };

  async function hear({ type, payload }: Message): Promise<void> {
    if (type === "listen") {
      send("connected", { region: "us1", edge: "ashburn", token: { identity: "maya", ttl: 3600 } });
    } else if (type === "register") {
      send("ready");
    } else if (type === "answer") {
      await page.evaluate(`otherPartyHears("${payload.callsid}", ${JSON.stringify(payload.sdp)})`);
    } else if (type === "invite") {
      exchange.placed.push(Object.fromEntries(new URLSearchParams(payload.twilio?.params)));
      const callsid = newSid();
      send("ringing", { callsid });
      if (!exchange.answers) return void send("hangup", { callsid });
      const sdp = await page.evaluate(`otherParty("${callsid}", ${JSON.stringify(payload.sdp)})`);
      send("answer", { callsid, sdp });
    }
  }
  await page.addInitScript(playOtherParty);
  await page.routeWebSocket(/\.twilio\.com/, (route) => {
    socket = route;
    route.onMessage((text) => {
      // The rest are signs of life.
      if (String(text).trim()) void hear(JSON.parse(String(text)));
    });
  });
  await page.reload();
  return exchange;
}

/** Runs in the page, before its own scripts. */
function playOtherParty(): void {
  const hum = () => new AudioContext().createMediaStreamDestination().stream;
  navigator.mediaDevices.getUserMedia = async () => hum();
  const parties: Record<string, RTCPeerConnection> = {};
  RTCDTMFSender.prototype.insertDTMF = (key) => Object.assign(window, { heardKey: key });
  Object.assign(window, {
    /** Answers an offer, or makes one. */
    async otherParty(callsid: string, offer?: string) {
      const party = new RTCPeerConnection();
      parties[callsid] = party;
      for (const track of hum().getTracks()) party.addTrack(track);
      if (offer) await party.setRemoteDescription({ type: "offer", sdp: offer });
      await party.setLocalDescription();
      while (party.iceGatheringState !== "complete") {
        await new Promise((later) => setTimeout(later, 10));
      }
      return party.localDescription?.sdp;
    },
    otherPartyHears: (callsid: string, sdp: string) =>
      parties[callsid]?.setRemoteDescription({ type: "answer", sdp }),
  });
}
