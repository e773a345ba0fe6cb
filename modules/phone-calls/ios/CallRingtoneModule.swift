import AVFoundation
import ExpoModulesCore

/// The tone that a caller hears while it rings on the other side: 425 Hz, one second in four.
public class CallRingtoneModule: Module {
  private var engine: AVAudioEngine?

  public func definition() -> ModuleDefinition {
    Name("CallRingtoneModule")

    // Through the call's own audio session: it comes out wherever the voices will.
    AsyncFunction("playOutgoingRingtone") {
      self.stop()
      let engine = AVAudioEngine()
      let rate = engine.outputNode.outputFormat(forBus: 0).sampleRate
      guard rate > 0, let format = AVAudioFormat(standardFormatWithSampleRate: rate, channels: 1) else { return }
      var at = 0
      let tone = AVAudioSourceNode(format: format) { _, _, count, output in
        let samples = UnsafeMutableAudioBufferListPointer(output)[0].mData!.assumingMemoryBound(to: Float.self)
        for i in 0..<Int(count) {
          let seconds = Double(at) / rate
          samples[i] = seconds.truncatingRemainder(dividingBy: 4) < 1 ? Float(0.08 * sin(2 * .pi * 425 * seconds)) : 0
          at += 1
        }
        return noErr
      }
      engine.attach(tone)
      engine.connect(tone, to: engine.mainMixerNode, format: format)
      try engine.start()
      self.engine = engine
    }

    AsyncFunction("stopRingtone") { self.stop() }
    OnDestroy { self.stop() }
  }

  private func stop() {
    engine?.stop()
    engine = nil
  }
}
