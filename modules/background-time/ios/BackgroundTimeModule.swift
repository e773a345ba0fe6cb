import ExpoModulesCore

public class BackgroundTimeModule: Module {
  private var task = UIBackgroundTaskIdentifier.invalid

  public func definition() -> ModuleDefinition {
    Name("BackgroundTime")

    AsyncFunction("begin") {
      let former = self.task
      self.task = UIApplication.shared.beginBackgroundTask(withName: "rest") { self.end() }
      if former != .invalid { UIApplication.shared.endBackgroundTask(former) }
    }.runOnQueue(.main)

    AsyncFunction("end") { self.end() }.runOnQueue(.main)
  }

  /// The system ends an app that goes on after its time is up.
  private func end() {
    let ended = task
    task = .invalid
    if ended != .invalid { UIApplication.shared.endBackgroundTask(ended) }
  }
}
