import { nameTokenInRow } from '@/api/requests/push-token';
import { DeviceRepository } from '@/data/people/device-repository';
import { getPowerSyncInstance } from '@/data/power-sync-manager';
import { wait } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { nativeCalls } from '@/platform/calls/native-calls';
import { callKeepService } from './call-keep-service';
import { type IncomingCallInfo, readCall } from './call-records';

const ATTEMPTS = 6;

/** Lets the server ring an iPhone that sleeps: it needs the phone's token, and its pushes say who calls. */
class VoipPushService {
  private token?: string;
  private userId?: string;

  initialize(rings: (call: IncomingCallInfo) => unknown) {
    nativeCalls.voipPushes?.listen({
      token: (token) => {
        this.token = token;
        void this.saveTokenToDevice();
      },
      push: (data) => {
        const call = readCall(data);
        if (!call) return log.error('[VoipPushService] A push names no call');
        // The system's call screen is up already, so the app only notes the call.
        callKeepService.storeIncomingCallData(call);
        nativeCalls.voipPushes?.handled(call.callId);
        return rings(call);
      },
    });
  }

  /** Comes after each connection, which has made sure of the device's row. */
  setUserId(userId: string | undefined) {
    this.userId = userId;
    void this.saveTokenToDevice();
  }

  /** The row of this device may still be on its way from the server. */
  private async saveTokenToDevice() {
    const { token, userId } = this;
    if (!token || !userId) return;
    for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
      try {
        if (this.token !== token || this.userId !== userId) return;
        if (await nameTokenInRow(new DeviceRepository(getPowerSyncInstance().db), userId, token, 'ios')) return;
      } catch (failure) {
        log.warn('[VoipPushService] The token is not saved yet:', failure);
      }
      if (attempt < ATTEMPTS) await wait(1000);
    }
    log.error('[VoipPushService] The token could not be saved; the next connection or token tries again');
  }
}

export const voipPushService = new VoipPushService();
