/**
 * Plays Twilio's server for the voice client, so that tests can place and receive calls. The other person is a second
 * connection within the same page, so that calls connect as in real use.
 */
import type { Page, WebSocketRoute } from "playwright-core";

interface Message {
  type: string;
  payload: { callsid?: string; sdp?: string; twilio?: { params?: string } };
}

export interface FakeExchange {
  /** The parameters of the calls that the page has placed, the newest last. */
  placed: Record<string, string>[];
  /** Whether calls from the page are answered. */
  answers: boolean;
  /** Calls the page. With `isGone`, the caller hangs up at once. */
  dial(from: string, how?: { isGone: boolean }): Promise<void>;
  hangUp(): void;
  /** The last caller hangs up before the call is answered. */
  giveUp(): void;
  cutOff(): Promise<void>;
}

/** Reloads the page. */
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

  async function onMessage({ type, payload }: Message): Promise<void> {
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
      // Empty messages only keep the connection open.
      if (String(text).trim()) void onMessage(JSON.parse(String(text)));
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
    /** Answers the offer, or creates one. */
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
