import AVFoundation
import ExpoModulesCore

/// The tone that a caller hears while it rings on the other side: 425 Hz, one second in four.
public class CallRingtoneModule: Module {
  private var engine: AVAudioEngine?
  private var listeners: [NSObjectProtocol] = []

  public func definition() -> ModuleDefinition {
    Name("CallRingtoneModule")

    AsyncFunction("playOutgoingRingtone") {
      self.stop()
      for name in [Notification.Name.AVAudioEngineConfigurationChange, AVAudioSession.interruptionNotification] {
        self.listeners.append(
          NotificationCenter.default.addObserver(forName: name, object: nil, queue: nil) { [weak self] told in
            // The engine tells of itself, and must not be replaced before it has finished.
            DispatchQueue.main.async { self?.hear(told) }
          }
        )
      }
      self.begin()
    }.runOnQueue(.main)

    AsyncFunction("stopRingtone") { self.stop() }.runOnQueue(.main)
    OnDestroy { DispatchQueue.main.async { self.stop() } }
  }

  private func hear(_ told: Notification) {
    if listeners.isEmpty { return }
    if told.name == .AVAudioEngineConfigurationChange {
      // It has stopped when the microphone opened at another rate, or somebody put on a headset.
      if engine?.isRunning == true { return }
    } else if told.userInfo?[AVAudioSessionInterruptionTypeKey] as? UInt == AVAudioSession.InterruptionType.began.rawValue {
      return
    }
    // The system hands over a call's sound late, which is told like the end of an interruption.
    begin()
  }

  /// Through the call's own audio session: it comes out wherever the voices will.
  private func begin() {
    engine?.stop()
    let next = AVAudioEngine()
    engine = next
    let rate = next.outputNode.outputFormat(forBus: 0).sampleRate
    guard rate > 0, let format = AVAudioFormat(standardFormatWithSampleRate: rate, channels: 1) else { return }
    var at = 0
    let tone = AVAudioSourceNode(format: format) { _, _, count, output in
      let samples = UnsafeMutableAudioBufferListPointer(output)[0].mData!.assumingMemoryBound(to: Float.self)
      for i in 0..<Int(count) {
        let seconds = Double(at) / rate
        let wave: Double = sin(seconds * 425 * 2 * Double.pi)
        samples[i] = seconds.truncatingRemainder(dividingBy: 4) < 1 ? Float(wave) * 0.08 : 0
        at += 1
      }
      return noErr
    }
    next.attach(tone)
    next.connect(tone, to: next.mainMixerNode, format: format)
    do {
      try next.start()
    } catch {
      log.warn("The tone of the call waits for the system's sound: \(error.localizedDescription)")
    }
  }

  private func stop() {
    for listener in listeners { NotificationCenter.default.removeObserver(listener) }
    listeners = []
    engine?.stop()
    engine = nil
  }
}
